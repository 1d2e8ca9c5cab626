/*
 * Checks when a queue of notices delivers, holds back, replaces or repeats them. The queue gets
 * its two effects from outside: verify tells whether the read receipts are up to date, and deliver
 * passes a notice on. The tests steer both through shared variables that are reset before each
 * test, and read the outcome from the delivered bodies in their order.
 */
import { beforeEach, expect, test } from "vitest";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { NoticeQueue } from "./notice-queue.ts";

/**
 * The id depends on the card alone, so two notices for one card count as the same notice.
 */
const ended = (card: string, body?: string, kind: "done" | "error" = "done"): ConversationNotice => ({
  id: `terminal:${card}`,
  nodeId: card,
  canvasId: "canvas",
  kind,
  ...(body && { body }),
});

let delivered: (string | undefined)[];
let isVerified: boolean;
/** What happens while a notice is delivered. */
let during: (notice: ConversationNotice) => unknown;
let queue: NoticeQueue;

beforeEach(() => {
  delivered = [];
  isVerified = true;
  during = () => undefined;
  queue = new NoticeQueue({
    verify: async () => isVerified,
    deliver: async (notice) => {
      await during(notice);
      delivered.push(notice.body);
    },
  });
});

test("ended turns wait until the read receipts are verified; questions do not", async () => {
  isVerified = false;
  await queue.receive([ended("a", "Paris."), { ...ended("b", "Which city?"), kind: "input" }, ended("c", "Rome.")]);
  // The later notice for the same card does not push out the better text: "Paris." is what gets
  // delivered below.
  await queue.receive([ended("a", "New reply")]);
  expect(delivered).toEqual(["Which city?"]);
  isVerified = true;
  await queue.flush();
  // A second flush must add nothing, since what was delivered has left the queue.
  await queue.flush();
  expect(delivered).toEqual(["Which city?", "Paris.", "Rome."]);
});

test("a notice is not let through by a check that began before it came", async () => {
  // The first check passes and every later one fails. "Rome." comes while the first is under way,
  // so it has to wait for the second and stays behind.
  const checks = [true, false];
  const slow = new NoticeQueue({
    verify: async () => checks.shift() ?? false,
    deliver: async ({ body }) => void delivered.push(body),
  });
  await Promise.all([slow.receive([ended("a", "Paris.")]), slow.receive([ended("b", "Rome.")])]);
  expect(delivered).toEqual(["Paris."]);
});

test("a failure's text is no preview of a reply", async () => {
  // Here the later text does win, because the earlier one describes an error.
  queue.enqueue([ended("a", "The network failed", "error"), ended("a", "New reply")]);
  await queue.flush();
  expect(delivered).toEqual(["New reply"]);
});

test("a notice that is replaced during its delivery is delivered again", async () => {
  // Queues the replacement while "Paris." is still being delivered. The new text no longer matches
  // the condition, so this happens once.
  during = ({ body }) => body === "Paris." && queue.enqueue([ended("a", "Paris, in France.")]);
  await queue.receive([ended("a", "Paris.")]);
  expect(delivered).toEqual(["Paris.", "Paris, in France."]);
});

test("none is left behind, however close to the end of a delivery it comes", async () => {
  // Lets the second notice come 0 to 11 microtasks after the first, to hit each moment around the
  // end of a delivery.
  for (let ticks = 0; ticks < 12; ticks += 1) {
    const first = queue.receive([ended("a")]);
    for (let tick = 0; tick < ticks; tick += 1) await null;
    await Promise.all([first, queue.receive([ended("b")])]);
    // Emptying the list here lets each round count its own two deliveries.
    expect(delivered.splice(0)).toHaveLength(2);
  }
});

test("a failed delivery keeps the notice and those behind it", async () => {
  during = ({ nodeId }) => {
    if (nodeId === "b") throw new Error("No settings");
  };
  await expect(queue.receive([ended("a", "1"), ended("b", "2"), ended("c", "3")])).rejects.toThrow("No settings");
  during = () => undefined;
  await queue.flush();
  // "1" appears once: it was delivered before the failure and is not repeated, while "2" and "3"
  // were kept in order.
  expect(delivered).toEqual(["1", "2", "3"]);
});
