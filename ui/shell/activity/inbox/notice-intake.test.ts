// @vitest-environment happy-dom
import { expect, onTestFinished, test } from "vitest";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { openHeldEngine } from "#ui/store/testing/held-engine.ts";
import { activityState, hideNotices, resetActivityState } from "./activity-state.ts";
import { subscribeToNotices } from "./notice-intake.ts";

test("what was swiped off the screen stays away when it is told of again", async () => {
  await openHeldEngine();
  resetActivityState();
  let tell = (_: ConversationNotice): void => {};
  const onNotice = (listener: typeof tell) => {
    tell = listener;
    return () => undefined;
  };
  Object.assign(api, { notifications: { onNotice } });
  onTestFinished(subscribeToNotices(() => false));
  const shown = () => activityState.getState().toasts.map(({ id }) => id);

  const notice = { id: "terminal:stars", nodeId: "stars", canvasId: "sky", kind: "error", playSound: false } as const;
  tell(notice);
  tell({ ...notice, id: "terminal:moon", nodeId: "moon" });
  expect(shown()).toEqual(["terminal:stars", "terminal:moon"]);
  hideNotices(["terminal:stars"]);
  tell({ ...notice, body: "No wind" });
  expect(shown()).toEqual(["terminal:moon"]);
});
