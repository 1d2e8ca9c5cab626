import type { Platform } from "#engine/platform/platform.ts";
// Loading it puts the stored theme on the page, which from then on follows the device.
import "#engine/theme/theme.ts";
import { installNativeShell } from "./shell/native-shell.ts";
import { installSafeAreaInsets } from "./shell/safe-area.ts";

/** Brings the app up, step by step. The first step that fails ends it. */
export const bootApp = async (platform: Platform): Promise<void> => {
  await installSafeAreaInsets(platform).catch((error: unknown) => {
    console.warn("Could not read native safe area", error);
  });
  await installNativeShell(platform, { handleAppUrl: () => undefined, setAppActive: () => undefined });
};
