import { accountFailures } from "#engine/language/failures/account-failures.ts";
import { workspaceFailures } from "#engine/language/failures/workspace-failures.ts";
import { AccountChangedError } from "#engine/shared/errors.ts";
import { createError } from "#engine/shared/failures.ts";
import { WorkspaceDraft } from "../draft/workspace-draft.ts";
import { type KeyReader, readProviderSecretStrictly } from "../keys/provider-keys.ts";
import { isBuiltInProviderRow, keyOf, latestTimes } from "../records/mutation-log.ts";
import { isLocalOnlySetting } from "../records/settings.ts";
import { storableText } from "../records/storable-text.ts";
import type { OutboxEntry, Tombstone, WorkspaceState } from "../records/workspace-state.ts";
import { type CanvasRow, type CloudRow, type ProviderSecretRow, toCloudRow } from "./cloud-row.ts";

/** All that waits for its upload. */
export interface SyncSnapshot {
  readonly rows: readonly PendingRow[];
  readonly tombstones: readonly Tombstone[];
}

export interface PendingRow {
  readonly entry: OutboxEntry;
  /** Null when the record has gone. */
  readonly row: CloudRow | ProviderSecretUpload | null;
  /** The provider's key cannot be read now; the row must wait. */
  readonly blocked: boolean;
}

export interface ProviderSecretUpload extends ProviderSecretRow {
  readonly api_key: string | null;
}

export const getSyncSnapshot = async (
  state: WorkspaceState,
  vault: KeyReader,
  userId: string,
): Promise<SyncSnapshot> => {
  const tombstones = getQueuedTombstones(state, userId);
  const records = new WorkspaceDraft(state);
  const rows: PendingRow[] = [];
  for (const entry of state.outbox) {
    rows.push(
      entry.entity === "provider_secrets"
        ? await pendingKeyRow(state, records, vault, entry, userId)
        : { entry, row: toCloudRow(records, entry.entity, entry.id), blocked: false },
    );
  }
  return { rows, tombstones };
};

export const getQueuedTombstones = (state: WorkspaceState, userId: string): readonly Tombstone[] => {
  requireBinding(state, userId);
  return state.tombstones.filter(
    ({ entity, id, queued }) =>
      queued && !isBuiltInProviderRow(entity, id) && !(entity === "settings" && isLocalOnlySetting(state.settings, id)),
  );
};

/** Takes uploaded records out of the outbox, but for those that changed again during the upload. */
export const clearPushedRows = (state: WorkspaceState, pushed: readonly OutboxEntry[]): WorkspaceState => {
  const times = latestTimes(pushed, ({ queuedAt }) => queuedAt);
  return { ...state, outbox: state.outbox.filter((entry) => entry.queuedAt > (times.get(keyOf(entry)) ?? -1)) };
};

/** Notes which deletions the cloud knows now. They stay as the memory of what is gone. */
export const clearPushedTombstones = (state: WorkspaceState, pushed: readonly Tombstone[]): WorkspaceState => {
  const times = latestTimes(pushed, ({ deletedAt }) => deletedAt);
  const tombstones = state.tombstones.map((tombstone) =>
    tombstone.queued && tombstone.deletedAt <= (times.get(keyOf(tombstone)) ?? -1)
      ? { ...tombstone, queued: false }
      : tombstone,
  );
  return { ...state, tombstones };
};

/** A key taken over from an earlier version has reached the cloud, as of that time. */
export const markProviderSecretSeeded = (
  state: WorkspaceState,
  providerId: string,
  updatedAt: number,
): WorkspaceState => ({
  ...state,
  providerSecrets: state.providerSecrets.map((meta) =>
    meta.providerId === providerId && meta.seedOnly && meta.updatedAt === updatedAt
      ? { ...meta, seedOnly: false }
      : meta,
  ),
});

/** The row of an empty canvas that an agent elsewhere is about to start on. */
export const getRemoteStartCanvas = (state: WorkspaceState, userId: string, canvasId: string): CanvasRow => {
  if (state.boundUserId !== userId) throw new AccountChangedError();
  const row = toCloudRow(new WorkspaceDraft(state), "canvases", canvasId);
  if (!row || state.nodes.some((node) => node.canvasId === canvasId))
    throw createError(workspaceFailures.canvasNotEmpty);
  return row;
};

export const requireBinding = (state: WorkspaceState, userId: string): void => {
  if (state.boundUserId !== userId) throw createError(accountFailures.syncedAsOtherAccount);
};

const pendingKeyRow = async (
  state: WorkspaceState,
  records: WorkspaceDraft,
  vault: KeyReader,
  entry: OutboxEntry,
  userId: string,
): Promise<PendingRow> => {
  const row = toCloudRow(records, "provider_secrets", entry.id);
  const meta = records.providerSecrets.get(entry.id);
  const provider = records.providers.get(entry.id);
  if (!row || !meta || !provider) return { entry, row: null, blocked: false };
  const blocked = { entry, row: { ...row, api_key: null }, blocked: true };
  if (meta.ownerUserId !== userId) return blocked;
  if (!meta.hasKey) return { ...blocked, blocked: false };
  try {
    const key = await readProviderSecretStrictly(state, vault, provider);
    return key ? { entry, row: { ...row, api_key: storableText(key.apiKey) }, blocked: false } : blocked;
  } catch {
    return blocked;
  }
};
