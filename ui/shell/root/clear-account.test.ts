/*
 * Leaves one user's traces in four stores, the image cache and an open prompt, runs either way of
 * clearing, and expects the stores back at their initial state, the image gone and the prompt
 * answered.
 */
import { expect, test } from "vitest";
import { getCachedImage, loadCachedImage } from "#ui/canvas/answer/generated/generated-image-cache.ts";
import { draftStore } from "#ui/composer/draft/draft-store.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import { appStore, openPrompt } from "#ui/store/app-store.ts";
import { searchDialogStore } from "#ui/store/search-dialog-store.ts";
import { clearAfterSignOut, clearForAccountSwitch } from "./clear-account.ts";

const stores = [appStore, draftStore, activityInboxStore, searchDialogStore] as const;

test.each([clearForAccountSwitch, clearAfterSignOut])(
  "%o leaves nothing that the last user had open",
  async (clear) => {
    // Kept as a promise: it settles only once the clearing closes the prompt, so awaiting it here
    // would hang the test.
    const answer = openPrompt("Name?");
    draftStore.setState({ drafts: new Map([["new", "Dear diary"]]) });
    activityInboxStore.openCanvasInbox("tides");
    searchDialogStore.show("tides");
    await loadCachedImage("beach.png", async () => "data:,beach");
    clear();
    expect(stores.map((store) => store.getState())).toEqual(stores.map((store) => store.getInitialState()));
    expect(getCachedImage("beach.png")).toBeUndefined();
    expect(await answer).toBeNull();
  },
);
