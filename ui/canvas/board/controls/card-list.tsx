import { memo, useEffect, useState } from "react";
import { useStore } from "zustand";
import { useLanguage } from "#engine/language/use-language.ts";
import type { Board } from "../board.ts";
import type { ListedCard } from "../cards/listed-cards.ts";

interface CardListProps {
  readonly board: Board;
  readonly onOpen: (nodeId: string) => void;
}

/** Each step must fit into a frame of a slow phone: to lay out a thousand names at once takes longer than the canvas. */
const step = { cards: 40, ms: 100 };

/**
 * Tells screen readers of every card of a large canvas, few of which are on the page. The Tab key goes by the cards. It
 * stands beside the board, whose styles change with the zoom.
 */
export const CardList = memo(({ board, onOpen }: CardListProps) => {
  const { t } = useLanguage();
  const cards = useStore(board.store, (state) => state.listed);
  const [count, setCount] = useState(0);
  const isComplete = count >= cards.length;
  useEffect(() => {
    if (isComplete) return undefined;
    const timer = setTimeout(setCount, step.ms, count + step.cards);
    return () => clearTimeout(timer);
  }, [count, isComplete]);
  return (
    cards.length > 0 && (
      <ul className="visually-hidden" aria-label={t("全部方框", "All cards")}>
        {cards.slice(0, count).map(({ id, name }) => (
          <CardEntry key={id} id={id} name={name} onOpen={onOpen} />
        ))}
      </ul>
    )
  );
});

const CardEntry = memo(({ id, name, onOpen }: ListedCard & Pick<CardListProps, "onOpen">) => (
  <li>
    <button type="button" tabIndex={-1} onClick={() => onOpen(id)}>
      {name}
    </button>
  </li>
));
