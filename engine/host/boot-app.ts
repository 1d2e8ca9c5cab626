import { setNativeNotificationSound } from "#engine/notices/notification-sound.ts";
import type { Platform } from "#engine/platform/platform.ts";
import { createWorkspaceManager } from "./accounts/workspace-manager.ts";
import { installNativeShell } from "./shell/native-shell.ts";
import { installSafeAreaInsets } from "./shell/safe-area.ts";

/** Brings the app up, step by step. The first step that fails ends it. */
export const bootApp = async (platform: Platform, loadInterface?: () => Promise<unknown>): Promise<void> => {
  if (platform.playSound) setNativeNotificationSound(platform.playSound);
  await installSafeAreaInsets(platform).catch((error: unknown) => {
    console.warn("Could not read native safe area", error);
  });
  const manager = await createWorkspaceManager(platform);
  // Handles the link that opened the app, too: whoever just signed in finds their own workspace.
  await installNativeShell(platform, manager);
  await loadInterface?.();
  // Last, so that nobody waits for accounts that they do not look at.
  manager.startOtherAccounts();
};
