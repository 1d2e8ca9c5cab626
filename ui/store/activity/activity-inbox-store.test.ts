/*
 * Drives the inbox store through notices, removals and reconciling, and reads back which cards are
 * listed. Some checks compare the array itself, since a list with equal data must not be replaced.
 */
import { beforeEach, expect, test } from "vitest";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { activityInboxStore as inbox } from "./activity-inbox-store.ts";

const failure = (nodeId: string, canvasId = "canvas"): ConversationNotice => ({
  id: `terminal:${nodeId}`,
  kind: "error",
  nodeId,
  canvasId,
  body: "No answer",
});

const listed = (): readonly string[] => inbox.getState().items.map(({ nodeId }) => nodeId);

// The list and the sets of seen and removed ids belong to the module, so without this they would
// carry over into the next test.
beforeEach(() => inbox.reset());

test("what was dismissed or deleted stays away when its notice comes again", () => {
  const notices = [failure("dismissed"), failure("deleted"), failure("kept"), failure("far", "other")];
  for (const notice of notices) inbox.receive(notice);
  inbox.openCanvasInbox("other");
  inbox.dismiss("terminal:dismissed");
  // No notice of "late" has come yet; its id is remembered all the same and blocks the first one.
  inbox.removeNodes(["deleted", "late"]);
  inbox.removeCanvas("other");
  const { items } = inbox.getState();
  for (const notice of [...notices, failure("late"), failure("new", "other")]) inbox.receive(notice);
  expect(listed()).toEqual(["kept"]);
  expect(inbox.getState().items).toBe(items);
  expect(inbox.getState().open).toBe(false);

  // Only "late" and its canvas are let in again; "deleted" stays barred.
  inbox.restore("other", ["late"]);
  inbox.receive(failure("late", "other"));
  expect(listed()).toEqual(["late", "kept"]);
});

test("an unread card gets its item, and reconciling comes to rest", () => {
  const context = { unreadNodeCanvasIds: new Map([["card", "canvas"]]), nodes: new Map() };
  inbox.reconcileReadState({}, context, undefined);
  expect(listed()).toEqual(["card"]);
  inbox.reconcileReadState({}, context, undefined);
  const { items } = inbox.getState();
  inbox.reconcileReadState({}, context, undefined);
  expect(inbox.getState().items).toBe(items);
  // The context still calls the card unread, but removal outweighs that.
  inbox.removeNodes(["card"]);
  inbox.reconcileReadState({}, context, undefined);
  expect(listed()).toEqual([]);
});
