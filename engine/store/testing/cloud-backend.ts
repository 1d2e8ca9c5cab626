/*
 * Plays the cloud side of a sync in memory, so that tests can sync a real WorkspaceRepository
 * without a network. CloudBackend keeps rows and deletions and decides which uploads it accepts.
 * syncWorkspace first merges what it pulls, then uploads rows, then deletions, and runs a second
 * pass if the two sides do not agree yet. Cards refused in the first pass are pulled in the second
 * even if their version looks the same. The request callback runs around the steps and may throw,
 * to break a sync at a chosen point.
 */
import type { CloudMergeResult } from "../cloud/cloud-merge.ts";
import { hasCardOfDeletedCanvas } from "../cloud/cloud-merge-deletions.ts";
import { syncKeyColumn } from "../cloud/cloud-row.ts";
import type { CloudSnapshot } from "../cloud/merge-state.ts";
import type { PulledRow } from "../cloud/pulled-rows.ts";
import { inOrderOfUpload } from "../cloud/upload-order.ts";
import { keyOf } from "../records/mutation-log.ts";
import { isUnfinishedTurn } from "../records/unfinished-turns.ts";
import { type SyncedEntity, syncedEntities, type Tombstone } from "../records/workspace-state.ts";
import type { WorkspaceRepository } from "../repository/workspace-repository.ts";

/** The backend's tables with the conditions under which rows and deletions are accepted. */
export class CloudBackend {
  /**
   * One table for each synced entity, each keyed by the text of its sync key column.
   */
  readonly #tables = new Map(syncedEntities.map((name) => [name, new Map<string, PulledRow>()]));
  readonly #tombstones = new Map<string, PulledRow>();

  /**
   * Returns the table itself, not a copy, so a change to the map changes the backend.
   */
  rows(entity: SyncedEntity): Map<string, PulledRow> {
    return this.#tables.get(entity) ?? new Map();
  }

  tombstones(): readonly PulledRow[] {
    return [...this.#tombstones.values()];
  }

  /** True when the cloud now holds this row. */
  push(entity: SyncedEntity, row: PulledRow, insertOnly: boolean): boolean {
    const key = String(row[syncKeyColumn[entity]]);
    const current = this.rows(entity).get(key);
    // A key that is not there yet is always accepted. An existing row blocks an insert-only push
    // whatever its age.
    if (current && (insertOnly || !mayReplace(entity, current, row))) return false;
    // The copy keeps later changes to the caller's object out of the cloud.
    this.rows(entity).set(key, structuredClone(row));
    return true;
  }

  /** Returns the time of deletion that holds now. */
  pushTombstone({ entity, id, deletedAt }: Tombstone): number {
    // Without a deletion so far the time is -1, so even one at time 0 counts.
    const current = Number(this.#tombstones.get(keyOf({ entity, id }))?.deleted_at ?? -1);
    // Deletions never move back: with 9 stored and 7 pushed, 9 stays and is returned, which tells
    // the caller that its own time does not hold.
    const effective = Math.max(current, deletedAt);
    this.#tombstones.set(keyOf({ entity, id }), { entity, entity_id: id, deleted_at: effective });
    const row = this.rows(entity).get(id);
    // A row changed at the very time of the deletion goes too; only a later change survives. The
    // secret of a deleted provider goes with it, whatever its own time.
    if (row && Number(row.updated_at) <= effective) {
      this.rows(entity).delete(id);
      if (entity === "providers") this.rows("provider_secrets").delete(id);
    }
    return effective;
  }

  forgetTombstone(entity: SyncedEntity, id: string, olderThan: number): void {
    const current = this.#tombstones.get(keyOf({ entity, id }));
    // Strictly older: a deletion at 7 stays when the surviving row is also from 7.
    if (current && Number(current.deleted_at) < olderThan) this.#tombstones.delete(keyOf({ entity, id }));
  }
}

/**
 * Equal times never count as newer, so pushing the same row again is refused. A finished card may
 * replace a streaming one even with an older time, done at 5 over streaming at 9, while an
 * unfinished turn never replaces a finished card.
 */
const mayReplace = (entity: SyncedEntity, current: PulledRow, row: PulledRow): boolean => {
  const isNewer = Number(current.updated_at) < Number(row.updated_at);
  if (entity !== "nodes") return isNewer;
  if (row.status === "done") return isNewer || current.status === "streaming";
  const { status, error } = row;
  return isNewer && !(current.status === "done" && isUnfinishedTurn({ status, error }));
};

export interface SyncOptions {
  /** Only uploads, as after a message was sent. */
  readonly pushOnly?: boolean;
  /** Whether a table is pulled this time; deletions always are. */
  readonly pulls?: (entity: SyncedEntity) => boolean;
  /** Called around each request. It may throw, as a network does. */
  readonly request?: () => void;
}

/**
 * One sync of a workspace, with the rules that the app's own engine follows. Returns whether the workspace and the cloud
 * agreed at its end.
 */
export const syncWorkspace = async (
  repository: WorkspaceRepository,
  backend: CloudBackend,
  userId: string,
  options: SyncOptions = {},
): Promise<boolean> => {
  const { pushOnly = false, request = () => {} } = options;
  await repository.prepareSyncForUser(userId);
  let conflicting = new Set<string>();
  // Two passes at most. The second gives refused rows a chance to be merged and sent again, and
  // its result is returned even if it is still no agreement.
  for (let pass = 1; ; pass += 1) {
    const merge = pushOnly ? null : await mergePull(repository, backend, userId, conflicting, options);
    const push = await pushRows(repository, backend, userId, request);
    const deletionsAccepted = await pushDeletions(repository, backend, userId, request);
    // Comes after the uploads, so the row that outlived its deletion has been offered to the cloud
    // before the deletion is forgotten.
    for (const { entity, id, survivingRowUpdatedAt } of merge?.staleRemoteTombstones ?? []) {
      request();
      backend.forgetTombstone(entity, id, survivingRowUpdatedAt);
    }
    const agreed = !push.conflicts && deletionsAccepted && !merge?.unresolvedNodes;
    if (agreed || pushOnly || pass === 2) return agreed;
    conflicting = push.conflictingNodes;
  }
};

const mergePull = async (
  repository: WorkspaceRepository,
  backend: CloudBackend,
  userId: string,
  conflicting: ReadonlySet<string>,
  { pulls = () => true, request }: SyncOptions,
): Promise<CloudMergeResult> => {
  // Read before the pull, so a canvas emptied while the sync runs is not among those dropped
  // below.
  const { emptiedCanvases } = await repository.read((state) => state);
  const tables = new Set(syncedEntities.filter(pulls));
  const snapshot = await pull(repository, backend, conflicting, tables);
  // A throw here loses the answer after the pull and before the merge, so the repository takes in
  // nothing of it.
  request?.();
  const merge = await repository.applyCloudSnapshot(snapshot, userId);
  // Without the cloud's cards, or with some unresolved, a canvas that looks empty here might still
  // have cards, so nothing is dropped.
  if (tables.has("nodes") && merge.unresolvedNodes === 0) await repository.dropEmptiedCanvases(emptiedCanvases);
  return merge;
};

const pull = async (
  repository: WorkspaceRepository,
  backend: CloudBackend,
  forced: ReadonlySet<string>,
  tables: ReadonlySet<SyncedEntity>,
): Promise<CloudSnapshot> => {
  const versions = await repository.getNodeVersions();
  // Skips cards whose status and time both match the local ones. Streaming cards and those refused
  // in the last pass are pulled regardless.
  const needsPull = ({ id, status, updated_at }: PulledRow): boolean => {
    const local = versions.get(String(id));
    const isSame = local?.status === status && local?.updatedAt === updated_at;
    return forced.has(String(id)) || status === "streaming" || !isSame;
  };
  // A table that is not pulled this time gives an empty list, so the snapshot keeps its full
  // shape.
  const all = (entity: SyncedEntity) => (tables.has(entity) ? structuredClone([...backend.rows(entity).values()]) : []);
  const snapshot = {
    canvases: all("canvases"),
    nodes: all("nodes").filter(needsPull),
    providers: all("providers"),
    provider_secrets: all("provider_secrets"),
    memories: all("memories"),
    settings: all("settings"),
    tombstones: structuredClone([...backend.tombstones()]),
  };
  // The merge needs the canvases when a card belongs to a deleted one, so they are added even if
  // their table was not to be pulled.
  if (!(await repository.read((state) => hasCardOfDeletedCanvas(state, snapshot)))) return snapshot;
  return { ...snapshot, canvases: structuredClone([...backend.rows("canvases").values()]) };
};

const pushRows = async (
  repository: WorkspaceRepository,
  backend: CloudBackend,
  userId: string,
  request: () => void,
): Promise<{ readonly conflicts: boolean; readonly conflictingNodes: Set<string> }> => {
  const { rows } = await repository.getSyncSnapshot(userId);
  const pushed = [];
  const lostProviders = new Set<string>();
  const conflictingNodes = new Set<string>();
  let conflicts = false;
  try {
    for (const { entry, row, blocked } of inOrderOfUpload(rows)) {
      const { entity, id } = entry;
      // A blocked row stays in the outbox and does not count as a conflict.
      if (blocked) continue;
      // Relies on the upload order to bring providers before their secrets. A secret whose
      // provider was refused is held back and stays queued.
      if (entity === "provider_secrets" && lostProviders.has(id)) {
        conflicts = true;
        continue;
      }
      if (row) {
        request();
        // Takes seed_only out of the stored values, with 0 for rows that lack it. Only 1 makes the
        // push insert-only.
        const { seed_only: seedOnly, ...values } = { seed_only: 0, ...row };
        const accepted = backend.push(entity, values, seedOnly === 1);
        // A throw here is an answer that got lost: the cloud has the row, but its entry is not in
        // pushed and stays queued.
        request();
        if (!accepted) {
          conflicts = true;
          if (entity === "nodes") conflictingNodes.add(id);
          if (entity === "providers") lostProviders.add(id);
          continue;
        }
        if (seedOnly === 1) await repository.markProviderSecretSeeded(id, row.updated_at);
      }
      // Also reached by an entry that has no row, which is cleared without an upload.
      pushed.push(entry);
    }
  } finally {
    // Runs after a throw as well, so what was accepted before it is not sent again.
    await repository.clearPushedRows(pushed);
  }
  return { conflicts, conflictingNodes };
};

const pushDeletions = async (
  repository: WorkspaceRepository,
  backend: CloudBackend,
  userId: string,
  request: () => void,
): Promise<boolean> => {
  const queued = await repository.getQueuedTombstones(userId);
  const pushed: Tombstone[] = [];
  try {
    // At most 20 deletions in one go. With 25 queued, five remain and the result is false, which
    // leads a full sync to its second pass.
    for (const tombstone of queued.slice(0, 20)) {
      request();
      // Counts as pushed only if the cloud now holds exactly this time. Where a later deletion
      // holds, the local one stays queued.
      if (backend.pushTombstone(tombstone) === tombstone.deletedAt) pushed.push(tombstone);
      request();
    }
  } finally {
    await repository.clearPushedTombstones(pushed);
  }
  return pushed.length === queued.length;
};
