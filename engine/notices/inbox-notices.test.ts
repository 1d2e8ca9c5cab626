/*
 * Exercises the notice inbox from stored data to the visible list: parsing and merging synced
 * entries, folding them into the list, picking what to drop, writing read decisions, and
 * rebuilding notices from cards and receipts. Inputs and expectations come from the same builders,
 * so a test names only the fields that matter to it. Clock values are passed in as plain numbers,
 * which makes each expected time traceable. Where the very same array must come back, the check is
 * for identity and not for equal content.
 */
import { describe, expect, test } from "vitest";
import { mergeConversationInbox, mergeInboxSetting } from "./conversation-inbox.ts";
import { addRunningNotices, deriveInboxNotices } from "./derive-inbox-notices.ts";
import {
  applyInboxToNotices,
  buildInboxSettings,
  type InboxNotice,
  mergeInboxNotice,
  staleReadNoticeIds,
} from "./inbox-notices.ts";

/**
 * Overrides are spread last and win. `read` is left out by default, so a result that gains `read:
 * false` differs from one that was never decided.
 */
const notice = (id: string, more: Partial<InboxNotice> = {}): InboxNotice => ({
  id,
  nodeId: "card",
  canvasId: "canvas",
  kind: "done",
  receivedAt: 10,
  ...more,
});

describe("the synced inbox", () => {
  const entry = { notice: notice("n") };

  test("takes only entries that name themselves and their card", () => {
    // Written in an object literal, `__proto__` would set the prototype and vanish from the JSON.
    // Putting it into the text makes the parser create a real key, which the merge then has to
    // refuse.
    const text = JSON.stringify({
      n: { ...entry, extra: 1 },
      other: entry,
      kind: { notice: { ...notice("kind"), kind: "unknown" } },
      time: { notice: { ...notice("time"), receivedAt: null } },
    }).replace("{", `{"__proto__":${JSON.stringify({ notice: notice("__proto__") })},`);
    // Only `n` survives, without its extra field: `other` holds a notice whose id is `n`, and the
    // next two have an unknown kind and a null time. The broken text and the array add nothing and
    // do not throw.
    expect(mergeConversationInbox("{broken", [entry], text)).toEqual({ n: entry });
  });

  test("keeps the later decision, and a removal for good", () => {
    const read = { n: { ...entry, read: true, readAt: 10 } };
    const unread = { n: { ...entry, read: false, readAt: 12 } };
    expect(mergeConversationInbox(unread, read).n).toMatchObject({ read: false, readAt: 12 });
    // With both decisions at 10, the result is unread. A dismissal needs no time: below, it
    // outlasts a decision made at 12.
    expect(mergeConversationInbox(read, { n: { ...entry, read: false, readAt: 10 } }).n?.read).toBe(false);
    expect(mergeConversationInbox({ n: { ...entry, dismissed: true } }, unread).n?.dismissed).toBe(true);
  });

  test("is not uploaded for another preview of the same answer alone", () => {
    const local = { n: { notice: notice("n", { body: "Paris." }) } };
    const remote = { n: { notice: notice("n", { body: "New reply" }) } };
    const merged = mergeInboxSetting(local, remote, 7, 3);
    // The bodies differ, but the local one is kept and nothing is sent, so the remote time 3 holds
    // although the local one is 7.
    expect(merged).toEqual({ value: local, upload: false, updatedAt: 3 });
    const removed = { n: { ...local.n, dismissed: true } };
    expect(mergeInboxSetting(removed, remote, 7, 3)).toMatchObject({ upload: true, updatedAt: 7 });
    // A local removal alone goes up under the local time 7. Here the remote also brings `m`, so
    // both sides change and the time must pass both: max(7, 3) + 1 = 8.
    expect(mergeInboxSetting(removed, { ...remote, m: { notice: notice("m") } }, 7, 3).updatedAt).toBe(8);
  });
});

describe("the list", () => {
  test("takes in a notice once, and never one that the user removed", () => {
    const listed = [notice("a", { body: "Paris." })];
    const again = mergeInboxNotice(
      listed,
      new Set(["a"]),
      notice("a", { body: "New reply", promptPreview: "Where?" }),
      99,
    );
    // Being listed counts before being seen: `a` is updated in place, keeps its fuller body and
    // gains the prompt. The arrival time 99 is used only for a new notice, as for `c` below.
    expect(again).toEqual([notice("a", { body: "Paris.", promptPreview: "Where?" })]);
    // `b` was seen but is not listed, so the same array is returned.
    expect(mergeInboxNotice(listed, new Set(["a", "b"]), notice("b"), 99)).toBe(listed);
    expect(mergeInboxNotice(listed, new Set(["a"]), notice("c"), 99)[0]).toEqual(notice("c", { receivedAt: 99 }));
  });

  test("follows the synced inbox", () => {
    const listed = [notice("gone"), notice("known", { receivedAt: 30, questionPreview: "Where?", read: true })];
    const inbox = {
      gone: { notice: notice("gone"), dismissed: true },
      known: { notice: notice("known", { body: "Paris." }), read: false, readAt: 4 },
      new: { notice: notice("new", { nodeId: "new card", receivedAt: 20 }) },
    };
    // The later time, max(10, 30), holds and puts `known` before `new` at 20. The entry decides
    // body and read state, the listed notice fills in the question preview, and `readAt` stays out
    // of the list.
    expect(applyInboxToNotices(listed, inbox)).toEqual([
      notice("known", { receivedAt: 30, body: "Paris.", questionPreview: "Where?", read: false }),
      inbox.new.notice,
    ]);
  });

  test("gives up its oldest read notices beyond the limit, and no unread one", () => {
    const notices = [1, 2, 3, 4].map((time) => notice(`${time}`, { receivedAt: time, read: time !== 1 }));
    // Four notices against a limit of 2 leave two to drop. Notice 1 is the oldest but unread, so 2
    // and 3 go. With limit 0 four should go, yet only the three read ones are given.
    expect(staleReadNoticeIds(notices, 2)).toEqual(["2", "3"]);
    expect(staleReadNoticeIds(notices, 0)).toEqual(["2", "3", "4"]);
    expect(staleReadNoticeIds(notices)).toEqual([]);
  });

  test("writes a decision later than the stored one, and the card's receipt with it", () => {
    const notices = [notice("a", { body: "Paris." }), notice("b", { kind: "cancelled" })];
    const inbox = { a: { notice: notice("a"), read: true, readAt: 50 } };
    const patch = buildInboxSettings(notices, false, inbox, { card: { read: true, at: 70 } }, 40);
    // The clock says 40, but `a` was decided at 50, so its new decision takes 51 to win a later
    // merge. `b` has no earlier decision and takes 40; being cancelled, it is read even when
    // marking unread.
    expect(patch.conversationInbox).toMatchObject({ a: { read: false, readAt: 51 }, b: { read: true, readAt: 40 } });
    // The receipt moves from 70 to 71 in the same way. Only `a` is a finished turn, so `b` writes
    // no receipt although it names the same card.
    expect(patch.conversationReadReceipts).toEqual({
      card: { read: false, at: 71, canvasId: "canvas", body: "Paris." },
    });
  });
});

describe("the list rebuilt from cards and receipts", () => {
  const card = (more: object = {}) => ({
    status: "done",
    canvasId: "canvas",
    userMessage: "Where?",
    assistantMessage: "Paris.",
    createdAt: 5,
    ...more,
  });
  const unreadIds = new Map([["card", "canvas"]]);
  // The seen set is empty and the clock stands at 99 here. Tests that need a removed notice, or no
  // cards at all, call the function directly.
  const derive = (notices: InboxNotice[], receipts: object, nodes: object = {}, unreadNodeCanvasIds = new Map()) =>
    deriveInboxNotices(
      notices,
      new Set(),
      receipts,
      { unreadNodeCanvasIds, nodes: new Map(Object.entries(nodes)) },
      99,
    );

  test("tells of each card once, in the card's read state", () => {
    const twice = [notice("terminal:card", { receivedAt: 8 }), notice("completion:card", { receivedAt: 9 })];
    const reply = notice("completion:card", { receivedAt: 9, promptPreview: "Where?", body: "Paris." });
    expect(derive(twice, {}, { card: card() })).toEqual([{ ...reply, read: true }]);
    expect(derive(twice, {}, { card: card() }, unreadIds)).toEqual([{ ...reply, read: false }]);
    // Without a receipt the unread map decides; a receipt of `true` overrules it.
    expect(derive(twice, { card: true }, { card: card() }, unreadIds)).toEqual([{ ...reply, read: true }]);
    // Errors and questions are no replies.
    const others = [notice("e", { kind: "error" }), notice("q", { kind: "input" })];
    expect(derive(others, {}, { card: card() })).toEqual(others);
  });

  test("adds finished turns that no notice told of", () => {
    const [reply] = derive([], {}, {}, unreadIds);
    // With no card to ask, the notice has neither prompt nor body and takes the clock's 99.
    expect(reply).toEqual(notice("completion:card", { receivedAt: 99 }));
    expect(derive([], { card: true }, { card: card() }, unreadIds)).toEqual([]);
  });

  test("puts a card that was marked unread in place of its earlier notice", () => {
    const receipts = { card: { read: false, at: 70, canvasId: "canvas", body: "Marked." } };
    const listed = [notice("terminal:card", { promptPreview: "Before", read: true })];
    // The id carries the receipt's time 70, while `receivedAt` stays at the earlier notice's 10.
    const marked = notice("unread:card:70", { read: false, promptPreview: "Before", body: "Marked." });
    expect(deriveInboxNotices(listed, new Set(), receipts)).toEqual([marked]);
    // The card's prompt replaces the earlier one, but the receipt's body holds against the card's
    // "Paris.".
    expect(derive(listed, receipts, { card: card() }, unreadIds)).toEqual([{ ...marked, promptPreview: "Where?" }]);
    // Seen before and no longer listed: the user removed it.
    expect(deriveInboxNotices([], new Set([marked.id]), receipts)).toEqual([]);
  });

  test("replaces what was told of a stopped or running turn", () => {
    const stopped = derive([notice("terminal:card")], {}, { card: card({ status: "cancelled" }) }, unreadIds);
    const expected = { kind: "cancelled", read: true, receivedAt: 5, promptPreview: "Where?", body: "Paris." } as const;
    expect(stopped).toEqual([notice("cancelled:card", expected)]);
    // A notice already listed keeps its time 5, even when the card now says 77.
    expect(derive([...stopped], {}, { card: card({ status: "cancelled", createdAt: 77 }) })).toEqual(stopped);
    const question = notice("q", { kind: "input" });
    const running = addRunningNotices([...stopped, question], [{ id: "card", ...card() }]);
    // The running notice takes the place of the stopped one, while the question about the same
    // card stays. It comes first because 10 is newer than 5.
    expect(running.map((listed) => listed.id)).toEqual(["q", "running:card"]);
    expect(running[1]).toMatchObject({ read: true, running: true, receivedAt: 5, promptPreview: "Where?" });
  });
});
