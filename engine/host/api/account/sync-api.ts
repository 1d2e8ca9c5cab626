import type { SyncRunResult } from "#engine/backend/sync/sync-engine.ts";
import type { SyncStatus } from "#engine/backend/sync/sync-status.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";

export type SyncApi = ReturnType<typeof createSyncApi>;

export const createSyncApi = ({ sync }: Pick<WorkspaceServices, "sync">) => ({
  /** Exchanges everything with the cloud. Never fails: the result tells what went wrong. */
  now: (): Promise<SyncRunResult> => sync.syncNow(true),
  status: async (): Promise<SyncStatus> => sync.getStatus(),
});
