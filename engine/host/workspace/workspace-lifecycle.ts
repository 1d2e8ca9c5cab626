import type { WorkspaceServices } from "../services/workspace-services.ts";
import type { Workspace } from "./workspace.ts";

interface Lifecycle extends Omit<Workspace, "api" | "services" | "owner"> {
  /** True while the workspace is the one on screen. */
  canOpenNotices(): boolean;
}

/** What the services do while their workspace is on screen, in the background or at rest. */
export const createLifecycle = ({
  repo,
  notifications,
  sync,
}: Pick<WorkspaceServices, "repo" | "notifications" | "sync">): Lifecycle => {
  let isAppActive = true;
  let isOnScreen = true;

  const work = (onScreen: boolean): void => {
    isOnScreen = onScreen;
    notifications.setEnabled(true);
    notifications.setWorkspaceActive(onScreen);
    // The first call starts it, and any later one ends a pause.
    sync.start();
    sync.resume();
  };

  return {
    canOpenNotices: () => isOnScreen,
    resume: () => {
      work(true);
      void notifications.preparePermission();
    },
    background: () => work(false),
    pause: async () => {
      isOnScreen = false;
      notifications.setEnabled(false);
      notifications.setWorkspaceActive(false);
      await sync.pause();
    },
    setAppActive: (active) => {
      // Sync takes every word of it for a return to the app.
      if (active === isAppActive) return;
      isAppActive = active;
      notifications.setActive(active);
      sync.setAppActive(active);
    },
    openNotice: async (notice) => {
      const known = await repo.getNode(notice.nodeId);
      const synced = sync.syncNow(true);
      if (!known) await synced;
      const card = known ?? (await repo.getNode(notice.nodeId));
      if (card?.canvasId === notice.canvasId) notifications.openRemoteNotice(notice);
    },
  };
};
