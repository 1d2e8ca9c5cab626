import { expect, test } from "vitest";
import { mergeReadReceiptMaps, normalizeReadReceipts, type ReadReceipts, readReceiptEntry } from "./read-receipts.ts";
import { completedUnreadNodeIds, computeUnread, unreadFromReceipts } from "./unread-cards.ts";

const card = (id: string, more: object = {}) => ({ id, canvasId: "open", parentId: null, status: "done", ...more });
const unread = { read: false, at: 5 };

test("finished cards are unread until they are read or answered", () => {
  const cards = [
    card("leaf"),
    card("parent"),
    card("marked parent"),
    card("child", { parentId: "parent", status: "streaming" }),
    card("other child", { parentId: "marked parent", status: "error" }),
    card("imported", { historyImported: true }),
    card("marked import", { historyImported: true }),
    card("read"),
    card("read long ago"),
  ];
  const receipts = {
    "marked parent": unread,
    "marked import": unread,
    read: { read: true, at: 1 },
    "read long ago": true,
  } as const;
  expect([...completedUnreadNodeIds(cards, receipts)]).toEqual(["leaf", "marked parent", "marked import"]);
});

test("cards of all canvases are unread", () => {
  const receipts = { far: { ...unread, canvasId: "far canvas" }, lost: unread, error: { ...unread, canvasId: "open" } };
  const found = unreadFromReceipts([card("leaf"), card("error", { status: "error" })].values(), receipts);
  expect([...found]).toEqual([
    ["leaf", "open"],
    ["far", "far canvas"],
  ]);
});

test("a change keeps what is undecided and returns the same map when nothing changed", () => {
  const cards = [card("leaf"), card("read"), card("running", { status: "streaming" })];
  const before = new Map([
    ["leaf", "open"],
    ["read", "open"],
    ["running", "open"],
    ["elsewhere", "another"],
  ]);
  const receipts = { read: true };
  const first = computeUnread(cards, "open", receipts, before);
  expect([...first.keys()].sort()).toEqual(["elsewhere", "leaf", "running"]);
  expect(computeUnread(cards, "open", receipts, first)).toBe(first);
});

test("a new mark wins over every earlier one, also on a clock that runs behind", () => {
  const receipts = { card: { read: true, at: 900 } };
  const marked = normalizeReadReceipts(receipts, readReceiptEntry(receipts, "card", false, { canvasId: "open" }, 100));
  expect(marked).toEqual({ card: { read: false, at: 901, canvasId: "open" } });
  expect(normalizeReadReceipts(marked, { card: true }, 100)).toEqual({ card: { read: true, at: 902 } });
  expect(readReceiptEntry(null, "constructor", true, {}, 0)).toEqual({ constructor: { read: true, at: 1 } });
});

test("damaged receipts keep what can be read of them, and can be replaced", () => {
  const damaged = {
    gone: null,
    fields: { read: false, at: 3, canvasId: 5, body: ["x"] },
    time: { read: "yes", at: null, canvasId: "far canvas" },
  };
  const receipts = mergeReadReceiptMaps(damaged);
  expect(receipts).toEqual({ fields: { read: false, at: 3 }, time: { read: false, at: 0, canvasId: "far canvas" } });
  expect([...unreadFromReceipts([], damaged)]).toEqual([["time", "far canvas"]]);
  for (const id of ["gone", "time"]) {
    const stored = damaged as unknown as ReadReceipts;
    expect(readReceiptEntry(stored, id, true, {}, 9)).toEqual({ [id]: { read: true, at: 9 } });
  }
});
