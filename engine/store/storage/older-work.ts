import { isMergedSettingKey, mergeSettingValue } from "../cloud/setting-mergers.ts";
import type { RecordTable } from "../draft/record-table.ts";
import { WorkspaceDraft } from "../draft/workspace-draft.ts";
import { isSettingKey } from "../records/settings.ts";
import { isUnfinishedTurn } from "../records/unfinished-turns.ts";
import type { Node, WorkspaceState } from "../records/workspace-state.ts";

/**
 * Takes in what a page of an older version has stored beside the workspace, as if it came from another device: the later
 * change of each record wins, and a deletion wins over what is not newer than it.
 */
export const mergeOlderWork = (state: WorkspaceState, work: WorkspaceState): WorkspaceState => {
  const draft = new WorkspaceDraft(state);
  takeRecords(draft, "canvases", draft.canvases, work.canvases);
  takeRecords(draft, "nodes", draft.nodes, work.nodes, outlivesCard);
  takeRecords(draft, "providers", draft.providers, work.providers);
  takeRecords(draft, "memories", draft.memories, work.memories);
  takeSettings(draft, work);
  takeDeletions(draft, work);
  for (const { entity, id, queuedAt } of work.outbox) {
    if (!draft.tombstone(entity, id)) draft.enqueueOutbox(entity, id, queuedAt);
  }
  draft.boundUserId ??= work.boundUserId;
  draft.raiseClock(work.lastMutationAt);
  return draft.toState();
};

interface Dated {
  readonly id: string;
  readonly updatedAt: number;
}

const takeRecords = <Row extends Dated>(
  draft: WorkspaceDraft,
  entity: "canvases" | "nodes" | "providers" | "memories",
  table: RecordTable<Row>,
  rows: readonly Row[],
  outlives: (own: Row, row: Row) => boolean = (own, row) => own.updatedAt >= row.updatedAt,
): void => {
  for (const row of rows) {
    const own = table.get(row.id);
    const deletion = draft.tombstone(entity, row.id);
    if ((own && outlives(own, row)) || (deletion && deletion.deletedAt >= row.updatedAt)) continue;
    table.set(row);
    draft.dropTombstone(entity, row.id);
  }
};

/** A finished answer outlives every copy in which the turn had not ended. */
const outlivesCard = (own: Node, row: Node): boolean => {
  if (own.status === "done" && isUnfinishedTurn(row)) return true;
  if (row.status === "done" && isUnfinishedTurn(own)) return false;
  return own.updatedAt >= row.updatedAt;
};

const takeSettings = (draft: WorkspaceDraft, work: WorkspaceState): void => {
  for (const [key, updatedAt] of Object.entries(work.settingsUpdatedAt)) {
    if (!isSettingKey(key)) continue;
    if (isMergedSettingKey(key)) mergeSettingValue(draft, key, work.settings[key], updatedAt);
    else if (updatedAt > (draft.settingsUpdatedAt[key] ?? -1)) draft.setSetting(key, work.settings[key], updatedAt);
  }
};

/** Cards first: a canvas that still holds one stays, or nobody would see it again. */
const takeDeletions = (draft: WorkspaceDraft, work: WorkspaceState): void => {
  for (const entity of ["nodes", "canvases", "providers", "memories"] as const) {
    for (const { id, deletedAt, queued } of work.tombstones.filter((tombstone) => tombstone.entity === entity)) {
      const changedAt = draft[entity].get(id)?.updatedAt ?? 0;
      if (changedAt > deletedAt || (entity === "canvases" && draft.cardsOfCanvas(id).length > 0)) continue;
      draft[entity].delete(id);
      draft.addTombstone(entity, id, deletedAt, queued);
    }
  }
};
