import type { DismissPress } from "#ui/shared/dismiss/dismiss-stack.ts";
import { useDismiss } from "#ui/shared/dismiss/use-dismiss.ts";
import { appStore, setSettingsOpen } from "#ui/store/app-store.ts";
import type { Panels } from "../panels/use-panels.ts";

/** The back button closes what lies on top. Dialogs are asked before; a press that closes nothing leaves the app. */
export const usePlatformBack = ({ layout, closeDrawer, detail }: Panels): void => {
  const closeTopmost = ({ by }: DismissPress): boolean => {
    if (by === "escape") return false;
    if (appStore.getState().settingsOpen) setSettingsOpen(false);
    else if (layout.drawerOpen) closeDrawer();
    else if (layout.drawer && layout.detailVisible) detail.close();
    else return false;
    return true;
  };
  useDismiss(true, closeTopmost, "shell");
};
