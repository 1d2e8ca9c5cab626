/*
 * Sets the cost of a merge against that of parsing the same value, and prints the time and the
 * ratio. One list of entries feeds both the inbox and the receipts, and each is also kept as text.
 * Both values then go through two cases: one new item, and a pull that brings back what is already
 * there.
 */
import { type InboxEntry, mergeConversationInbox, mergeInboxSetting } from "#engine/notices/conversation-inbox.ts";
import { mergeReadReceiptValue, normalizeReadReceipts, type ReadReceipt } from "#engine/notices/read-receipts.ts";

/** Merging into an inbox and read receipts of 20,000 entries, beside merely reading the same values from their text. */
const entries = Array.from({ length: 20_000 }, (_, index): InboxEntry => {
  const nodeId = crypto.randomUUID();
  // Three repeats make 186 characters. The cut at 180 leaves a space at the end, which trim drops,
  // so each body has 179.
  const body = "An answer as long as a preview may be, which is most of them. ".repeat(3).slice(0, 180).trim();
  const notice = {
    id: `terminal:${nodeId}`,
    nodeId,
    canvasId: "canvas",
    kind: "done",
    receivedAt: index,
    body,
  } as const;
  return { notice, dismissed: true, read: true, readAt: index + 1 };
});
const inbox = mergeConversationInbox(Object.fromEntries(entries.map((entry) => [entry.notice.id, entry])));
const receipts = Object.fromEntries(
  entries.map((entry): [string, ReadReceipt] => [entry.notice.nodeId, { read: true, at: entry.notice.receivedAt }]),
);
const newNotice = { id: "new", nodeId: "new", canvasId: "canvas", kind: "done", receivedAt: 1 } as const;

/**
 * The fastest of ten runs is the one least disturbed by warming up and other work.
 */
const fastest = (work: () => unknown): number => {
  const times = Array.from({ length: 10 }, () => {
    const started = performance.now();
    work();
    return performance.now() - started;
  });
  return Math.min(...times);
};

const compare = (name: string, text: string, work: () => unknown): void => {
  const reading = fastest(() => JSON.parse(text));
  const merging = fastest(work);
  // A merge of 30 ms beside a reading of 20 ms prints 1.50.
  console.log(`${name}: ${merging.toFixed(1)} ms, ${(merging / reading).toFixed(2)} times reading the whole value`);
};

const inboxText = JSON.stringify(inbox);
const receiptsText = JSON.stringify(receipts);
compare("inbox, one new notice", inboxText, () => mergeConversationInbox(inbox, { new: { notice: newNotice } }));
compare("inbox, a pull without news", inboxText, () => mergeInboxSetting(inbox, inboxText, 1, 2));
compare("receipts, one card read", receiptsText, () => normalizeReadReceipts(receipts, { new: true }));
compare("receipts, a pull without news", receiptsText, () => mergeReadReceiptValue(receipts, receiptsText, 1, 2));
