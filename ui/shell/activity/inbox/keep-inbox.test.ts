// @vitest-environment happy-dom
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { mergeConversationInbox } from "#engine/notices/conversation-inbox.ts";
import type { InboxNotice } from "#engine/notices/inbox-notices.ts";
import type { RemoteTurnSummary } from "#engine/remote/devices/remote-turns.ts";
import { nextTask } from "#engine/shared/async.ts";
import { refreshSettings } from "#ui/store/account/settings-actions.ts";
import { activityInboxStore as inbox } from "#ui/store/activity/activity-inbox-store.ts";
import { appStore } from "#ui/store/app-store.ts";
import { refreshCanvases } from "#ui/store/canvases/canvas-list.ts";
import { openHeldEngine } from "#ui/store/testing/held-engine.ts";
import { resetActivityState } from "./activity-state.ts";
import { keepInbox, missingEntries } from "./keep-inbox.ts";
import { openNotice } from "./open-notice.ts";

// The stores live at module level and outlast a test, so list and toasts are emptied before
// settings and canvases come from the new engine.
beforeEach(async () => {
  await openHeldEngine();
  inbox.reset();
  resetActivityState();
  await Promise.all([refreshSettings(), refreshCanvases()]);
});

/**
 * keepInbox gives no promise to wait for: a look is queued as a microtask, and its saves can
 * change the stores and queue another. Twenty tasks let that chain run out, which the check that
 * nothing was saved relies on.
 */
const settle = async (): Promise<void> => {
  for (let task = 0; task < 20; task += 1) await nextTask();
};
const failures = () => inbox.getState().items.filter(({ kind }) => kind === "error");
const notice = (nodeId: string, more: Partial<InboxNotice> = {}): InboxNotice => ({
  id: `terminal:${nodeId}`,
  nodeId,
  canvasId: "sea",
  kind: "error",
  receivedAt: 1,
  ...more,
});

test("a failed turn is one unread notice, whoever tells of it, and stays read after a restart", async () => {
  const turn = { id: "far", canvasId: "sea", parentId: null, status: "error", createdAt: 1 } as const;
  const summary: RemoteTurnSummary = { ...turn, userMessage: "Sail", assistantMessage: "No wind" };
  // The first look of keepInbox lists this failure as `terminal:far` before it returns. The notice
  // received afterwards has the same id and no body, so one entry must remain, with the words of
  // the summary.
  appStore.setState({ remoteActivitySummaries: new Map([["far", summary]]) });
  let stop = keepInbox();
  onTestFinished(() => stop());
  inbox.receive(notice("far"));
  await settle();
  expect(failures()).toMatchObject([{ nodeId: "far", body: "No wind" }]);

  // The same failure under both ids that takeRemoteFailures looks up, read under only one of them.
  // The restart must make one read notice of the two.
  const fromOlderVersion = { "error:far": { notice: notice("far", { id: "error:far" }) } };
  const readHere = { "terminal:far": { notice: notice("far"), read: true, readAt: 5 } };
  await api.settings.set({ conversationInbox: { ...fromOlderVersion, ...readHere } });
  // Stopped before the list is emptied, or the first keeper would answer that change with a look
  // of its own.
  stop();
  inbox.reset();
  await refreshSettings();
  // Set up after the test's own write above, so that it counts only what the second keeper saves.
  const save = vi.spyOn(api.settings, "set");
  stop = keepInbox();
  await settle();
  expect(failures()).toMatchObject([{ nodeId: "far", read: true }]);
  expect(save).not.toHaveBeenCalled();
});

test("two devices that have exchanged their inboxes have nothing more to say", () => {
  // The pairs share ids but differ in body, preview or time. Once both sides are merged, neither
  // may offer its own variant again, or the devices would go on writing in turn. A notice that is
  // really new, `c`, is still offered alone.
  const near = [notice("a", { kind: "done", body: "It\u00a0rises" }), notice("b", { receivedAt: 4, body: "No wind" })];
  const far = [notice("a", { kind: "done", body: "It sinks", promptPreview: "Why?" }), notice("b", { body: "Calm" })];
  const exchanged = mergeConversationInbox(missingEntries(near, {}), missingEntries(far, {}));
  expect([missingEntries(near, exchanged), missingEntries(far, exchanged)]).toEqual([{}, {}]);
  expect(Object.keys(missingEntries([...near, notice("c")], exchanged))).toEqual(["terminal:c"]);
});

test("of two notices that are opened, the last one counts, and that of a deleted card goes", async () => {
  const onOpenCard = vi.fn();
  inbox.receive(notice("stars", { canvasId: "sky" }));
  inbox.receive(notice("gone"));
  // Not awaited: the second opening has to abort this one while it is under way.
  const first = openNotice(notice("stars", { canvasId: "sky" }), onOpenCard);
  await Promise.all([openNotice(notice("moon"), onOpenCard), first]);
  expect([appStore.getState().selectedNodeId, onOpenCard.mock.calls.length]).toEqual(["moon", 1]);

  // `moon` was never listed, so opening it marked nothing. `gone` cannot be reached and is
  // reported as deleted, which dismisses it without calling onOpenCard again.
  vi.spyOn(api.node, "deletedIds").mockResolvedValue(["gone"]);
  await openNotice(notice("gone"), onOpenCard);
  expect(inbox.getState().items.map(({ nodeId }) => nodeId)).toEqual(["stars"]);
  expect(onOpenCard).toHaveBeenCalledOnce();
});
