import { isBuiltInProviderId } from "#engine/models/built-in/provider-table.ts";
import type { OutboxEntry, RecordRef, SyncedEntity, Tombstone, WorkspaceState } from "./workspace-state.ts";

/** What an operation makes of the workspace, and its result. */
export interface Change<Result> {
  readonly state: WorkspaceState;
  readonly result: Result;
}

/** Stamps rise strictly within one workspace, also when the phone's clock stands still or goes back. */
export const nextMutationTime = ({ lastMutationAt }: { readonly lastMutationAt: number }): number =>
  Math.max(Date.now(), lastMutationAt + 1);

/** Has records of one kind uploaded. */
export const enqueueOutbox = (
  state: WorkspaceState,
  entity: SyncedEntity,
  ids: readonly string[],
  at: number,
): WorkspaceState => ({
  ...state,
  outbox: upsert(
    state.outbox,
    entity,
    ids,
    (entry) => requeued(entry, at),
    (id) => ({ entity, id, queuedAt: at }),
  ),
});

export const dropOutboxEntries = (
  state: WorkspaceState,
  entity: SyncedEntity,
  ids: readonly string[],
): WorkspaceState => ({ ...state, outbox: without(state.outbox, entity, ids) });

/** Records deletions that the cloud must learn of. The records no longer wait for their upload. */
export const addTombstones = (
  state: WorkspaceState,
  entity: SyncedEntity,
  ids: readonly string[],
  at: number,
): WorkspaceState => ({
  ...state,
  outbox: without(state.outbox, entity, ids),
  tombstones: upsert(
    state.tombstones,
    entity,
    ids,
    (entry) => redeleted(entry, at, true),
    (id) => ({ entity, id, deletedAt: at, queued: true }),
  ),
});

export const dropTombstones = (
  state: WorkspaceState,
  entity: SyncedEntity,
  ids: readonly string[],
): WorkspaceState => ({ ...state, tombstones: without(state.tombstones, entity, ids) });

/** Always later than before, which tells an upload in flight that the record changed again. */
export const requeued = (entry: OutboxEntry, at: number): OutboxEntry => ({
  ...entry,
  queuedAt: Math.max(entry.queuedAt + 1, at),
});

/** An earlier deletion changes nothing. */
export const redeleted = (entry: Tombstone, at: number, queued: boolean): Tombstone =>
  at >= entry.deletedAt ? { ...entry, deletedAt: at, queued } : entry;

/** Names a record among those of all kinds. */
export const keyOf = ({ entity, id }: RecordRef): string => `${entity} ${id}`;

/** The latest time of each record, by `keyOf`. */
export const latestTimes = <Entry extends RecordRef>(
  entries: readonly Entry[],
  timeOf: (entry: Entry) => number,
): ReadonlyMap<string, number> => {
  const times = new Map<string, number>();
  for (const entry of entries) times.set(keyOf(entry), Math.max(timeOf(entry), times.get(keyOf(entry)) ?? 0));
  return times;
};

/** Records of the built-in providers are never stored, uploaded or deleted. */
export const isBuiltInProviderRow = (entity: string, id: string): boolean =>
  (entity === "providers" || entity === "provider_secrets") && isBuiltInProviderId(id);

const upsert = <Entry extends RecordRef>(
  entries: readonly Entry[],
  entity: SyncedEntity,
  ids: readonly string[],
  update: (entry: Entry) => Entry,
  create: (id: string) => Entry,
): readonly Entry[] => {
  const missing = new Set(ids);
  const updated = entries.map((entry) => (entry.entity === entity && missing.delete(entry.id) ? update(entry) : entry));
  return [...updated, ...Array.from(missing, create)];
};

const without = <Entry extends RecordRef>(
  entries: readonly Entry[],
  entity: SyncedEntity,
  ids: readonly string[],
): readonly Entry[] => {
  const dropped = new Set(ids);
  const kept = entries.filter((entry) => entry.entity !== entity || !dropped.has(entry.id));
  return kept.length === entries.length ? entries : kept;
};
