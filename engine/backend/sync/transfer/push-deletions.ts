import type { StaleRemoteTombstone } from "#engine/store/cloud/cloud-merge-deletions.ts";
import { syncKeyColumn } from "#engine/store/cloud/cloud-row.ts";
import type { Tombstone } from "#engine/store/records/workspace-state.ts";
import { reasonOf, requireSuccess, rowsOf, stepError, stepFailure, tableFailure } from "../backend-results.ts";
import { requireCurrent, type SyncSession } from "../sync-session.ts";
import { writeRow } from "./conditional-write.ts";

/** A long list of deletions must not hold up a sync. */
const maxAtOnce = 20;
const maxMs = 3_000;

/** Tells the cloud what was deleted here. True when it has taken over all of it. */
export const pushPendingTombstones = async (session: SyncSession): Promise<boolean> => {
  const { repo, userId } = session;
  const queued = await repo.getQueuedTombstones(userId);
  const startedAt = performance.now();
  const pushed: Tombstone[] = [];
  try {
    for (const [index, tombstone] of queued.entries()) {
      if (index === maxAtOnce || (index > 0 && performance.now() - startedAt >= maxMs)) break;
      const deletedAt = await pushTombstoneIfNewer(session, tombstone);
      await deleteRow(session, tombstone, deletedAt);
      if (deletedAt === tombstone.deletedAt) pushed.push(tombstone);
    }
  } finally {
    // Also when the sync was paused meanwhile: the cloud knows these.
    if ((await repo.boundAccountId()) === userId) await repo.clearPushedTombstones(pushed);
  }
  return pushed.length === queued.length;
};

/** Lets the cloud forget deletions that a later record has outlived. */
export const clearStaleRemoteTombstones = async (
  session: SyncSession,
  outlived: readonly StaleRemoteTombstone[],
): Promise<void> => {
  for (const { entity, id, survivingRowUpdatedAt } of outlived) {
    await requireCurrent(session);
    const deletion = session.client.from("tombstones").delete().eq("entity", entity).eq("entity_id", id);
    requireSuccess(await deletion.lt("deleted_at", survivingRowUpdatedAt), stepFailure("清理", "过期删除记录"));
  }
};

/** Returns the time of the deletion that the cloud now holds: this one, or a later one from elsewhere. */
const pushTombstoneIfNewer = async (session: SyncSession, { entity, id, deletedAt }: Tombstone): Promise<number> => {
  const table = () => session.client.from("tombstones");
  const isTaken = await writeRow({
    update: async () => {
      await requireCurrent(session);
      const query = table().update({ deleted_at: deletedAt }).eq("entity", entity).eq("entity_id", id);
      return query.lt("deleted_at", deletedAt).select("deleted_at");
    },
    insert: async () => {
      await requireCurrent(session);
      return table().insert({ entity, entity_id: id, deleted_at: deletedAt });
    },
    failure: (response) => stepError(stepFailure("推送", "删除记录")(reasonOf(response)), response),
  });
  if (isTaken) return deletedAt;
  const [row] = rowsOf(
    await table().select("deleted_at").eq("entity", entity).eq("entity_id", id).limit(1),
    stepFailure("读取", "删除记录"),
  );
  return Math.max(deletedAt, Number(row?.deleted_at ?? 0));
};

/** A row that was changed after the deletion lives on. */
const deleteRow = async (session: SyncSession, { entity, id }: Tombstone, deletedAt: number): Promise<void> => {
  await requireCurrent(session);
  const deletion = session.client.from(entity).delete().eq(syncKeyColumn[entity], id);
  requireSuccess(await deletion.lte("updated_at", deletedAt), tableFailure("云端删除", entity));
};
