import { resetImageCache } from "#ui/canvas/answer/generated/generated-image-cache.ts";
import { resetComposer } from "#ui/composer/reset-composer.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import { initialAppState } from "#ui/store/app-state.ts";
import { appStore, closeDialog } from "#ui/store/app-store.ts";
import { openCanvas } from "#ui/store/canvases/open-canvas.ts";
import { resetAppStore } from "#ui/store/reset-app-store.ts";
import { searchDialogStore } from "#ui/store/search-dialog-store.ts";
import { resetActivityState } from "../activity/inbox/activity-state.ts";
import { resetQuestionStore } from "../questions/state/question-store.ts";

/** What the interface remembers of the account on screen besides the app store. Each such store has its line here. */
const clearSmallStores = (): void => {
  activityInboxStore.reset();
  searchDialogStore.reset();
  resetActivityState();
  resetComposer();
  resetImageCache();
  resetQuestionStore();
};

/** For another account. What was still asked of the old workspace comes to nothing. */
export const clearForAccountSwitch = (): void => {
  resetAppStore();
  clearSmallStores();
};

/** The workspace is still the same, so the deletions that wait in it run to their end. */
export const clearAfterSignOut = (): void => {
  closeDialog(null);
  void openCanvas(null);
  appStore.setState(({ pendingNodeDeletes }) => ({ ...initialAppState, pendingNodeDeletes }));
  clearSmallStores();
};
