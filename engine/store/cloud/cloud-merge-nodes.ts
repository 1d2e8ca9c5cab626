import { syncFailures } from "#engine/language/failures/sync-failures.ts";
import { failedSyncStep } from "#engine/language/sync-messages.ts";
import { failureText } from "#engine/shared/failures.ts";
import { deletionTime, effectiveDeletion, tombstoneLocally } from "./cloud-merge-deletions.ts";
import { acceptRemoteRow } from "./cloud-merge-rows.ts";
import type { CloudMerge } from "./merge-state.ts";
import { type PulledRow, textOf, timeOf } from "./pulled-rows.ts";

/**
 * Merges pulled cards, each after its parent, in whatever order they came. What was deleted stays deleted, with all that
 * hangs below it. Returns the number of cards left out because their canvas or parent is not there yet.
 */
export const mergeNodeRows = (merge: CloudMerge, rows: readonly PulledRow[]): number => {
  const pending = new Map(rows.map((row) => [textOf(row.id), row]));
  pending.delete("");
  const cascade = new Map<string, number>();
  let unresolved = 0;
  for (const id of pending.keys()) {
    for (const row of pathToSettle(merge, pending, id)) {
      pending.delete(textOf(row.id));
      if (!settle(merge, cascade, row)) unresolved += 1;
    }
  }
  return unresolved;
};

/** The card with those above it that must come first, topmost first. */
const pathToSettle = (merge: CloudMerge, pending: ReadonlyMap<string, PulledRow>, id: string): readonly PulledRow[] => {
  const path = new Set<PulledRow>();
  let row = pending.get(id);
  while (row) {
    if (path.has(row)) throw new Error(`${failedSyncStep("拉取", "nodes")}：${failureText(syncFailures.parentCycle)}`);
    path.add(row);
    // A deleted card needs no parent.
    row = ownDeletion(merge, row) === null ? pending.get(textOf(row.parent_id)) : undefined;
  }
  return [...path].reverse();
};

/** False when the card has to wait for its canvas or its parent. */
const settle = (merge: CloudMerge, cascade: Map<string, number>, row: PulledRow): boolean => {
  const { draft } = merge;
  const id = textOf(row.id);
  const canvasId = textOf(row.canvas_id);
  const parentId = textOf(row.parent_id);
  const deletedAbove = Math.max(
    effectiveDeletion(merge, "canvases", canvasId) ?? 0,
    cascade.get(parentId) ?? effectiveDeletion(merge, "nodes", parentId) ?? 0,
  );
  const deletedAt = ownDeletion(merge, row) ?? deletedAbove;
  if (deletedAt > 0) {
    for (const [deletedId, stamp] of tombstoneLocally(draft, id, timeOf(row.updated_at), deletedAt)) {
      cascade.set(deletedId, stamp);
    }
    return true;
  }
  if (!draft.canvases.has(canvasId) || (parentId && !draft.nodes.has(parentId))) return false;
  acceptRemoteRow(merge, "nodes", row);
  return true;
};

/** When the card itself was deleted, unless its row or the local card is newer. */
const ownDeletion = (merge: CloudMerge, row: PulledRow): number | null => {
  const id = textOf(row.id);
  const deletedAt = deletionTime(merge, "nodes", id);
  const changedAt = Math.max(timeOf(row.updated_at), merge.draft.nodes.get(id)?.updatedAt ?? 0);
  return deletedAt !== null && deletedAt >= changedAt ? deletedAt : null;
};
