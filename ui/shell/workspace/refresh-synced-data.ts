import type { SyncStatus } from "#engine/backend/sync/sync-status.ts";
import { refreshProviders } from "#ui/store/account/provider-actions.ts";
import { refreshSettings } from "#ui/store/account/settings-actions.ts";
import { appStore } from "#ui/store/app-store.ts";
import { refreshCanvases } from "#ui/store/canvases/canvas-list.ts";
import { openCanvas } from "#ui/store/canvases/open-canvas.ts";
import { reportFailure } from "./report-failure.ts";

export interface SyncRefresh {
  hear(status: Pick<SyncStatus, "dataChangedAt">): void;
  /** The store is loaded. What was heard until now is caught up with. */
  start(): void;
}

/** Keeps the store up with what sync brings: one reload at a time, and one more for all that came meanwhile. */
export const createSyncRefresh = (signal: AbortSignal): SyncRefresh => {
  let started = false;
  let running = false;
  let newest: number | null = null;
  let applied: number | null = null;

  const catchUp = async (): Promise<void> => {
    if (!started || running) return;
    running = true;
    try {
      while (!signal.aborted && newest !== applied) {
        const change = newest;
        await refreshSyncedData(signal);
        applied = change;
      }
    } catch (error) {
      // The change stays unapplied, so the next status that names it tries again.
      reportFailure(signal, "刷新同步数据失败", "Failed to refresh synced data")(error);
    } finally {
      running = false;
    }
  };

  return {
    hear: ({ dataChangedAt }) => {
      if (dataChangedAt === null) return;
      newest = dataChangedAt;
      void catchUp();
    },
    start: () => {
      started = true;
      void catchUp();
    },
  };
};

/** Reads the lists and the open canvas anew. It never takes the user away from where they went meanwhile. */
const refreshSyncedData = async (signal: AbortSignal): Promise<void> => {
  const expectedCanvasId = appStore.getState().currentCanvasId;
  await Promise.all([refreshCanvases(), refreshProviders(), refreshSettings()]);
  const { canvases, currentCanvasId, restoreCanvasWhenAvailable } = appStore.getState();
  if (signal.aborted || currentCanvasId !== expectedCanvasId) return;
  const canvas = canvases.find(({ id }) => id === currentCanvasId) ?? canvases[0];
  if (currentCanvasId === null && !(restoreCanvasWhenAvailable && canvas)) return;
  await openCanvas(canvas?.id ?? null, { expectedCanvasId });
};
