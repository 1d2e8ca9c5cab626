import { initialAppState } from "./app-state.ts";
import { appStore, closeDialog } from "./app-store.ts";
import { resetCanvasUndo } from "./editing/canvas-undo.ts";
import { renewStoreSession } from "./store-session.ts";

/** Leaves nothing of the account that was on screen. What was still asked of its workspace comes to nothing. */
export const resetAppStore = (): void => {
  renewStoreSession();
  resetCanvasUndo();
  closeDialog(null);
  appStore.setState(initialAppState, true);
};
