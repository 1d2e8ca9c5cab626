import type { UnreadCards } from "#engine/notices/unread-cards.ts";
import type { AppState, Card } from "#ui/store/app-state.ts";
import { highlightPathIds } from "#ui/store/card-choice.ts";
import { hiddenByPendingDeletes } from "#ui/store/cards/staged-subtrees.ts";

/** What the board shows of the app's state. The texts of its cards may be out of date: each card reads its own. */
export interface BoardCards {
  /** Without those that wait to be deleted. */
  readonly cards: ReadonlyMap<string, Card>;
  readonly selectedId: string | null;
  readonly pathIds: ReadonlySet<string>;
  readonly unread: UnreadCards;
  readonly flags: Readonly<Record<string, boolean>>;
}

export const boardCardsOf = (state: AppState): BoardCards => {
  const hidden = hiddenByPendingDeletes(state.nodes, state.currentCanvasId, state.pendingNodeDeletes);
  const cards = hidden.size === 0 ? state.nodes : new Map([...state.nodes].filter(([id]) => !hidden.has(id)));
  return {
    cards,
    selectedId: state.selectedNodeId,
    pathIds: highlightPathIds(cards, state.selectedNodeId),
    unread: state.unreadNodeCanvasIds,
    flags: state.settings?.flaggedCards ?? {},
  };
};

/** False for all that an answer changes while it grows. */
export const concernsBoard = (state: AppState, before: AppState): boolean =>
  state.selectedNodeId !== before.selectedNodeId ||
  state.unreadNodeCanvasIds !== before.unreadNodeCanvasIds ||
  state.pendingNodeDeletes !== before.pendingNodeDeletes ||
  state.canvasFocusRequest !== before.canvasFocusRequest ||
  state.settings?.flaggedCards !== before.settings?.flaggedCards ||
  (state.nodes !== before.nodes && !haveSameOutlines(state.nodes, before.nodes));

const haveSameOutlines = (cards: BoardCards["cards"], before: BoardCards["cards"]): boolean => {
  if (cards.size !== before.size) return false;
  const earlierCards = before.values();
  for (const card of cards.values()) {
    const earlier = earlierCards.next().value;
    if (card !== earlier && !outlineFields.every((field) => card[field] === earlier?.[field])) return false;
  }
  return true;
};

const outlineFields = ["id", "parentId", "status", "position", "size", "userMessage"] as const;
