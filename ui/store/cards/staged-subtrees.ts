import { groupBy } from "#engine/shared/group-by.ts";
import type { Card, PendingNodeDelete } from "../app-state.ts";

type Linked = Pick<Card, "id" | "parentId">;
type Staged = Pick<PendingNodeDelete, "canvasId" | "rootNodeId">;

const none: ReadonlySet<string> = new Set();

/** Such cards are neither drawn, nor selected, nor answered. Without a deletion it is always the same empty set. */
export const hiddenByPendingDeletes = (
  cards: ReadonlyMap<string, Linked>,
  canvasId: string | null,
  deletions: readonly Staged[],
): ReadonlySet<string> =>
  idsFrom(
    cards,
    deletions.flatMap((deletion) => (deletion.canvasId === canvasId ? deletion.rootNodeId : [])),
  );

/** The roots and all below them. A set, so that cards naming each other as parents cannot loop. */
export const idsFrom = (cards: ReadonlyMap<string, Linked>, rootIds: readonly string[]): ReadonlySet<string> => {
  const ids = new Set(rootIds.filter((id) => cards.has(id)));
  if (ids.size === 0) return none;
  const childrenByParent = groupBy(cards.values(), (card) => card.parentId);
  for (const id of ids) for (const child of childrenByParent.get(id) ?? []) ids.add(child.id);
  return ids;
};
