import type { WorkspaceDraft } from "../draft/workspace-draft.ts";
import { isBuiltInProviderRow, keyOf, latestTimes } from "../records/mutation-log.ts";
import { defaultSettings, isLocalOnlySetting, isSettingKey, withSettings } from "../records/settings.ts";
import {
  type Node,
  type RecordRef,
  type SyncedEntity,
  syncedEntities,
  type WorkspaceState,
} from "../records/workspace-state.ts";
import { localRowUpdatedAt } from "./cloud-row.ts";
import type { CloudMerge, CloudSnapshot, Deletions } from "./merge-state.ts";
import { type PulledRow, textOf, timeOf } from "./pulled-rows.ts";

export interface StaleRemoteTombstone {
  readonly entity: SyncedEntity;
  readonly id: string;
  readonly survivingRowUpdatedAt: number;
}

interface Deletion extends RecordRef {
  readonly deletedAt: number;
}

export const latestDeletions = (rows: readonly PulledRow[]): Deletions =>
  latestTimes(readDeletions(rows), ({ deletedAt }) => deletedAt);

/** Whether a pulled card lies on a canvas that was deleted, here or elsewhere. The merge may delete it for good. */
export const hasCardOfDeletedCanvas = (state: WorkspaceState, { nodes, tombstones }: CloudSnapshot): boolean => {
  if (nodes.length === 0) return false;
  const deletions = [...state.tombstones, ...readDeletions(tombstones)];
  const canvasIds = new Set(deletions.filter(({ entity }) => entity === "canvases").map(({ id }) => id));
  return nodes.some((row) => canvasIds.has(textOf(row.canvas_id)));
};

/** When the record was deleted, here or elsewhere; null when it never was. */
export const deletionTime = ({ draft, deletions }: CloudMerge, entity: SyncedEntity, id: string): number | null => {
  const pulled = deletions.get(keyOf({ entity, id }));
  const local = draft.tombstone(entity, id)?.deletedAt;
  return pulled === undefined && local === undefined ? null : Math.max(pulled ?? 0, local ?? 0);
};

/** The same, but null when the record has changed since and lives on. */
export const effectiveDeletion = (merge: CloudMerge, entity: SyncedEntity, id: string): number | null => {
  const deletedAt = deletionTime(merge, entity, id);
  const changedAt = localRowUpdatedAt(merge.draft, entity, id);
  return deletedAt !== null && (changedAt === null || deletedAt >= changedAt) ? deletedAt : null;
};

/**
 * Deletes a card that came from the cloud although it, or what it hangs on, was deleted, with all below it. The deletions
 * are stamped later than all they delete, so that they hold everywhere. Returns the stamps by card id.
 */
export const tombstoneLocally = (
  draft: WorkspaceDraft,
  id: string,
  rowTime: number,
  deletedAt: number,
): ReadonlyMap<string, number> => {
  const stamp = tombstoneAfter(draft, id, Math.max(rowTime, draft.nodes.get(id)?.updatedAt ?? 0), deletedAt);
  const stamps = new Map([[id, stamp]]);
  for (const { id: childId, updatedAt } of draft.descendantsOf(id)) {
    stamps.set(childId, tombstoneAfter(draft, childId, updatedAt, stamp));
  }
  for (const deletedId of stamps.keys()) draft.nodes.delete(deletedId);
  return stamps;
};

/** Applies the pulled deletion records and returns those that a newer record here has outlived. */
export const applyDeletionRecords = (
  merge: CloudMerge,
  rows: readonly PulledRow[],
): readonly StaleRemoteTombstone[] => {
  const { draft } = merge;
  const stale: StaleRemoteTombstone[] = [];
  for (const { entity, id, deletedAt: pulledAt } of readDeletions(rows)) {
    if (entity === "settings" && isLocalOnlySetting(draft.settings, id)) continue;
    draft.raiseClock(pulledAt);
    const local = draft.tombstone(entity, id);
    const deletedAt = Math.max(pulledAt, local?.deletedAt ?? 0);
    const changedAt = localRowUpdatedAt(draft, entity, id);
    if (changedAt !== null && changedAt > deletedAt) {
      draft.dropTombstone(entity, id);
      draft.enqueueOutbox(entity, id, changedAt);
      // The cloud removes a provider's key with the provider.
      const meta = entity === "providers" ? draft.providerSecrets.get(id) : undefined;
      if (meta) draft.enqueueOutbox("provider_secrets", id, meta.updatedAt);
      stale.push({ entity, id, survivingRowUpdatedAt: changedAt });
      continue;
    }
    deleteLocalRecord[entity](merge, id, deletedAt);
    draft.addTombstone(entity, id, deletedAt, local?.queued === true && local.deletedAt >= pulledAt);
  }
  return stale;
};

type DeleteRecord = (merge: CloudMerge, id: string, deletedAt: number) => void;

const deleteLocalRecord: Readonly<Record<SyncedEntity, DeleteRecord>> = {
  canvases: ({ draft }, id, deletedAt) => {
    deleteCards(draft, draft.cardsOfCanvas(id), deletedAt);
    draft.canvases.delete(id);
  },
  nodes: ({ draft }, id, deletedAt) => {
    deleteCards(draft, draft.descendantsOf(id), deletedAt);
    draft.nodes.delete(id);
  },
  memories: ({ draft }, id) => draft.memories.delete(id),
  providers: (merge, id) => {
    deleteKey(merge, id);
    merge.draft.providers.delete(id);
  },
  provider_secrets: (merge, id) => {
    const provider = merge.draft.providers.get(id);
    if (provider) merge.draft.providers.set({ ...provider, hasKey: false });
    deleteKey(merge, id);
  },
  settings: ({ draft }, key) => {
    if (!isSettingKey(key) || draft.settingsUpdatedAt[key] === undefined) return;
    draft.settings = withSettings(draft.settings, { [key]: defaultSettings[key] });
    draft.forgetSetting(key);
  },
};

const deleteCards = (draft: WorkspaceDraft, nodes: readonly Node[], deletedAt: number): void => {
  for (const { id, updatedAt } of nodes) {
    tombstoneAfter(draft, id, updatedAt, deletedAt);
    draft.nodes.delete(id);
  }
};

const deleteKey = ({ draft, keys }: CloudMerge, providerId: string): void => {
  keys.supersede(providerId, draft.providerSecrets.get(providerId)?.secretRef ?? null);
  draft.dropOutboxEntry("provider_secrets", providerId);
  draft.providerSecrets.delete(providerId);
};

/**
 * Records that a card went with what was deleted at that time, just late enough to win over the card. Never later: what a
 * person did elsewhere in the meantime, undoing the deletion included, must still win.
 */
const tombstoneAfter = (draft: WorkspaceDraft, nodeId: string, changedAt: number, deletedAt: number): number => {
  const stamp = deletedAt >= changedAt ? deletedAt : changedAt + 1;
  draft.raiseClock(stamp);
  draft.addTombstone("nodes", nodeId, stamp);
  return stamp;
};

const readDeletions = (rows: readonly PulledRow[]): readonly Deletion[] =>
  rows.flatMap((row) => {
    const entity = syncedEntities.find((name) => name === row.entity);
    const id = textOf(row.entity_id);
    if (!entity || !id || isBuiltInProviderRow(entity, id)) return [];
    return [{ entity, id, deletedAt: timeOf(row.deleted_at) }];
  });
