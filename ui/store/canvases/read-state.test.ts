/*
 * Follows read and unread marks from the store to the saved settings and back, with answers that
 * come late or fail. After init sea is open, with moon unread on it and stars unread on sky.
 */
import { expect, test, vi } from "vitest";
import { refreshSettings } from "../account/settings-actions.ts";
import { appStore } from "../app-store.ts";
import { send } from "../sending/send-message.ts";
import { settle } from "../testing/held-calls.ts";
import { messageSaying, openHeldEngine } from "../testing/held-engine.ts";
import { init } from "./canvas-list.ts";
import { openCanvas } from "./open-canvas.ts";
import { markNodeRead, markNodeUnread, refreshUnreadNodes } from "./read-state.ts";

const unread = (): object => Object.fromEntries(appStore.getState().unreadNodeCanvasIds);

test("a card is read at once, also for settings that were on their way, and can be marked unread", async () => {
  const { calls, repository } = await openHeldEngine();
  await init();
  expect(unread()).toEqual({ moon: "sea", stars: "sky" });
  calls.hold();
  void refreshSettings();
  markNodeRead("moon");
  // These settings were asked for before moon was read. Their late answer must not make it unread
  // again.
  await calls.find("settings.get").answer();
  expect(unread()).toEqual({ stars: "sky" });
  await calls.release();
  await markNodeUnread("moon");
  // Leaving sea takes moon out of the loaded cards, so its mark has to come from the saved
  // receipt.
  await openCanvas("sky");
  await refreshUnreadNodes();
  expect(unread()).toEqual({ moon: "sea", stars: "sky" });
  const { moon } = (await repository.getSettings()).conversationReadReceipts;
  expect(moon).toMatchObject({ read: false, canvasId: "sea", body: "Answer" });
});

test("a receipt that could not be saved is tried again when the card is opened again", async () => {
  const { calls, repository } = await openHeldEngine();
  await init();
  calls.hold();
  markNodeRead("moon");
  await calls.find("settings.set").fail("Disk full");
  expect(appStore.getState().banner).toContain("已读状态保存失败");
  // The failed save put the earlier receipt back. Otherwise the card would count as read and this
  // call would save nothing.
  markNodeRead("moon");
  await calls.release();
  expect((await repository.getSettings()).conversationReadReceipts).toMatchObject({ moon: { read: true } });
});

test("an answer that ends on another canvas stays unread after a summary from before its end", async () => {
  const { calls, turns } = await openHeldEngine();
  await init();
  const nodeId = (await send(messageSaying("Why?")))?.nodeId ?? "";
  await openCanvas("sky");
  await settle();
  calls.hold("node.completionSummary");
  void refreshUnreadNodes();
  // The summary is read while the answer still streams, and is handed over only after the end. It
  // therefore knows nothing of the finished card.
  await calls.find("node.completionSummary").start();
  turns.get("Why?")?.onDelta("The moon.");
  turns.get("Why?")?.onDone("", undefined, []);
  await vi.advanceTimersByTimeAsync(100);
  await calls.release();
  expect(unread()).toEqual({ [nodeId]: "sea", stars: "sky" });
});
