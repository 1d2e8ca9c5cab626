import { initialAppState } from "#ui/store/app-state.ts";
import { appStore, closeDialog } from "#ui/store/app-store.ts";
import { openCanvas } from "#ui/store/canvases/open-canvas.ts";
import { activityInboxStore } from "#ui/store/small-stores/activity-inbox-store.ts";

/**
 * Takes what a signed-out account had on screen out of the stores. Less than the reset of a switch: the workspace is
 * still the same, so the deletions that wait in it run to their end.
 */
export const clearAccountData = (): void => {
  closeDialog(null);
  void openCanvas(null);
  appStore.setState(({ pendingNodeDeletes }) => ({ ...initialAppState, pendingNodeDeletes }));
  activityInboxStore.reset();
};
