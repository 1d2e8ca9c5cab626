import { memo, useDeferredValue } from "react";
import { useStore } from "zustand";
import { useLanguage } from "#engine/language/use-language.ts";
import type { Board } from "../board.ts";

interface CardListProps {
  readonly board: Board;
  readonly onOpen: (nodeId: string) => void;
}

/**
 * Tells screen readers of every card of a large canvas, few of which are on the page. The Tab key goes by the cards. It
 * stands beside the board, whose styles change with the zoom.
 */
export const CardList = memo(({ board, onOpen }: CardListProps) => {
  const { t } = useLanguage();
  // The canvas is shown first.
  const cards = useDeferredValue(
    useStore(board.store, (state) => state.listed),
    [],
  );
  return (
    cards.length > 0 && (
      <ul className="visually-hidden" aria-label={t("全部方框", "All cards")}>
        {cards.map(({ id, name }) => (
          <li key={id}>
            <button type="button" tabIndex={-1} onClick={() => onOpen(id)}>
              {name}
            </button>
          </li>
        ))}
      </ul>
    )
  );
});
