/*
 * Lists the turns that lead to the shown card, one page of them at a time, and the card itself at
 * the end. `detailHistoryPage` cuts the ancestors into pages, the toggle folds them away and the
 * page bar moves between them. How the reader has arranged this is tied to a `Visit` and lapses
 * with it, while the memory of the reasoning panels lasts as long as the component.
 */
import { memo, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import type { ReasoningMemory } from "./blocks/reasoning-fold.ts";
import { useAncestors } from "./card-selectors.ts";
import { detailHistoryPage, type HistoryPage } from "./detail-history-page.ts";
import { DetailTurn } from "./detail-turn.tsx";
import type { ShownCard, Visit } from "./reading/card-opening.ts";
import "./detail-path.css";

interface DetailPathProps {
  readonly shown: ShownCard;
  readonly onPageTurned: () => void;
}

/** How the reader has arranged the earlier turns. */
interface PathView {
  readonly visit: Visit;
  readonly isExpanded: boolean;
  /** Null for the newest page. */
  readonly pageIndex: number | null;
}

/** The earlier turns, a page at a time, and the shown card below them. */
export const DetailPath = memo(({ shown, onPageTurned }: DetailPathProps) => {
  const ancestors = useAncestors(shown.nodeId);
  // Made once and never replaced, so that passing it down does not defeat the `memo` of the turns.
  const [reasoningMemory] = useState<ReasoningMemory>(() => new Map());
  const [arranged, arrange] = useState<PathView | null>(null);
  const { visit } = shown;
  // Visits are compared by identity: a new one brings back the expanded newest page without an
  // effect to reset the state. A message that becomes a computer's card keeps its visit, and so
  // the view.
  const view = arranged?.visit === visit ? arranged : { visit, isExpanded: true, pageIndex: null };

  const page = detailHistoryPage(ancestors, view.pageIndex);
  // Ten short ancestors make pages of 8 and 2: the newest shows turns 9 and 10, and the shown card
  // is number 11. When folded, the list is empty and the shown card goes without a number.
  const earlier = view.isExpanded ? ancestors.slice(page.start, page.end) : [];
  // One list, so that a card which becomes an earlier turn keeps its answer as it was set.
  const turns = [
    ...earlier.map(({ id }, index) => ({ nodeId: id, number: page.start + index + 1, isCurrent: false })),
    { nodeId: shown.nodeId, number: earlier.length > 0 ? ancestors.length + 1 : null, isCurrent: true },
  ];

  const turnPage = (pageIndex: number): void => {
    // Built on `view`, since `arranged` may be null or left from an earlier visit.
    arrange({ ...view, pageIndex });
    onPageTurned();
  };

  return (
    <div className="detail-path">
      {ancestors.length > 0 && (
        <PathToggle
          turnCount={ancestors.length + 1}
          isExpanded={view.isExpanded}
          onToggle={() => arrange({ ...view, isExpanded: !view.isExpanded })}
        />
      )}
      {view.isExpanded && page.pageCount > 1 && <PageBar page={page} turnCount={ancestors.length} onTurn={turnPage} />}
      {turns.map((turn) => (
        <DetailTurn key={turn.nodeId} {...turn} reasoningMemory={reasoningMemory} />
      ))}
    </div>
  );
});

interface PathToggleProps {
  /**
   * Counts the shown card too, unlike the `turnCount` of the page bar, which covers the ancestors
   * alone.
   */
  readonly turnCount: number;
  readonly isExpanded: boolean;
  readonly onToggle: () => void;
}

const PathToggle = ({ turnCount, isExpanded, onToggle }: PathToggleProps) => {
  const { t } = useLanguage();
  return (
    <button type="button" className="path-toggle" aria-expanded={isExpanded} onClick={onToggle}>
      {t(`记忆路径:从头到此方框(共 ${turnCount} 轮)`, `Context path: root to this card (${turnCount} turns)`)}{" "}
      <b>{isExpanded ? t("收起", "Collapse") : t("展开", "Expand")}</b>
      <ActionIcon kind={isExpanded ? "chevron-up" : "chevron-down"} />
    </button>
  );
};

interface PageBarProps {
  readonly page: HistoryPage;
  readonly turnCount: number;
  readonly onTurn: (pageIndex: number) => void;
}

/**
 * `start` counts from zero and `end` is exclusive, so a page from 8 to 10 reads as turns 9–10.
 */
const PageBar = ({ page: { start, end, index, pageCount }, turnCount, onTurn }: PageBarProps) => {
  const { t } = useLanguage();
  // Page 0 holds the oldest turns. The result is spread after `onClick`, so whatever the hook sets
  // takes precedence.
  const earlierDisabled = useKeptDisabled(index === 0);
  const newerDisabled = useKeptDisabled(index === pageCount - 1);
  return (
    <div className="path-pages" data-history-pagination="">
      <button type="button" onClick={() => onTurn(index - 1)} {...earlierDisabled}>
        {t("更早记录", "Earlier turns")}
      </button>
      <span>{t(`第 ${start + 1}–${end} 轮 / 共 ${turnCount} 轮`, `Turns ${start + 1}–${end} of ${turnCount}`)}</span>
      <button type="button" onClick={() => onTurn(index + 1)} {...newerDisabled}>
        {t("较新记录", "Newer turns")}
      </button>
    </div>
  );
};
