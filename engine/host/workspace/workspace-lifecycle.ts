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
  push,
  sync,
}: Pick<WorkspaceServices, "repo" | "notifications" | "push" | "sync">): Lifecycle => {
  let isAppActive = true;
  let isOnScreen = true;
  let isRetired = false;

  const work = (onScreen: boolean): void => {
    isOnScreen = onScreen;
    notifications.setEnabled(true);
    notifications.setWorkspaceActive(onScreen);
    push.setWorkspaceActive(onScreen);
    push.resume();
    // The first call starts it, and any later one ends a pause.
    sync.start();
    sync.resume();
  };

  const pause = async (): Promise<void> => {
    isOnScreen = false;
    notifications.setEnabled(false);
    notifications.setWorkspaceActive(false);
    push.setWorkspaceActive(false);
    push.pause();
    await sync.pause();
  };

  return {
    canOpenNotices: () => isOnScreen,
    resume: () => {
      isRetired = false;
      work(true);
      void notifications.preparePermission();
    },
    background: () => {
      if (!isRetired) work(false);
    },
    pause,
    retire: async (forget) => {
      await pause();
      isRetired = true;
      try {
        await push.signOut();
        await forget();
      } catch (error) {
        isRetired = false;
        work(false);
        throw error;
      }
    },
    setAppActive: (active) => {
      // Sync takes every word of it for a return to the app.
      if (active === isAppActive) return;
      isAppActive = active;
      notifications.setActive(active);
      push.setActive(active);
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
