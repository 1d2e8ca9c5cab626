import { ownField } from "#engine/shared/plain-data.ts";
import { compareText } from "#engine/shared/text-order.ts";
import { type ConversationInbox, type InboxEntry, mergeConversationInbox } from "./conversation-inbox.ts";
import { type ConversationNotice, pickNoticeBody } from "./conversation-notice.ts";
import { mergeQuestionActivity } from "./question-activity.ts";
import { type ReadReceipts, readReceiptEntry } from "./read-receipts.ts";

/** A notice as the activity inbox lists it. */
export interface InboxNotice extends ConversationNotice {
  readonly receivedAt: number;
  readonly read?: boolean;
  /** Stands for a turn that still runs. */
  readonly running?: true;
}

/** Newest first. */
export const compareInboxNotices = (first: InboxNotice, second: InboxNotice): number =>
  second.receivedAt - first.receivedAt || compareText(orderKey(first), orderKey(second));

const orderKey = (notice: InboxNotice): string => (notice.kind === "done" ? `completion:${notice.nodeId}` : notice.id);

/**
 * Takes one incoming notice into the list. A notice that was seen before and is no longer listed was removed by the user:
 * the list itself is returned then.
 */
export const mergeInboxNotice = (
  notices: readonly InboxNotice[],
  seenNoticeIds: ReadonlySet<string>,
  notice: ConversationNotice,
  receivedAt: number,
): readonly InboxNotice[] => {
  if (notices.some((listed) => listed.id === notice.id)) {
    return notices.map((listed) => (listed.id === notice.id ? overlaid(listed, notice) : listed));
  }
  return seenNoticeIds.has(notice.id) ? notices : [{ ...notice, receivedAt }, ...notices];
};

const overlaid = (listed: InboxNotice, notice: ConversationNotice): InboxNotice => {
  const body = notice.kind === "done" ? pickNoticeBody(listed.body, notice.body) : undefined;
  const questionActivity = mergeQuestionActivity(listed.questionActivity, notice.questionActivity);
  return { ...listed, ...notice, ...(body && { body }), ...(questionActivity && { questionActivity }) };
};

/** Brings the list in line with the synced inbox. `inbox` is the merge of `value`, for callers that have it already. */
export const applyInboxToNotices = (
  notices: readonly InboxNotice[],
  value: unknown,
  inbox: ConversationInbox = mergeConversationInbox(value),
): readonly InboxNotice[] => {
  const kept = notices.filter(({ id }) => !ownField(inbox, id)?.dismissed);
  const byId = new Map(kept.map((notice) => [notice.id, notice]));
  for (const entry of listedEntries(inbox)) {
    const { id } = entry.notice;
    byId.set(id, storedOver(byId.get(id), entry));
  }
  return [...byId.values()].sort(compareInboxNotices);
};

/** Of the thousands that an inbox gathers, most were dismissed. It is read-only, so one look at them is enough. */
const listedEntries = (inbox: ConversationInbox): readonly InboxEntry[] => {
  const known = knownListedEntries.get(inbox);
  if (known) return known;
  const listed: InboxEntry[] = [];
  for (const id in inbox) {
    const entry = inbox[id];
    if (entry && !entry.dismissed) listed.push(entry);
  }
  knownListedEntries.set(inbox, listed);
  return listed;
};
const knownListedEntries = new WeakMap<ConversationInbox, readonly InboxEntry[]>();

const storedOver = (listed: InboxNotice | undefined, { notice, read }: InboxEntry): InboxNotice => {
  if (!listed) return { ...notice, ...(read !== undefined && { read }) };
  const body = notice.kind === "done" ? pickNoticeBody(notice.body, listed.body) : notice.body;
  const promptPreview = notice.promptPreview ?? listed.promptPreview;
  const questionPreview = notice.questionPreview ?? listed.questionPreview;
  const questionActivity = mergeQuestionActivity(listed.questionActivity, notice.questionActivity);
  return {
    ...notice,
    receivedAt: Math.max(notice.receivedAt, listed.receivedAt),
    ...(body !== undefined && { body }),
    ...(promptPreview !== undefined && { promptPreview }),
    ...(questionPreview !== undefined && { questionPreview }),
    ...(questionActivity && { questionActivity }),
    ...(read !== undefined && { read }),
  };
};

const inboxLimit = 200;

/** The oldest read notices beyond the limit. Unread ones are never among them. */
export const staleReadNoticeIds = (notices: readonly InboxNotice[], limit: number = inboxLimit): readonly string[] =>
  notices
    .filter((notice) => notice.read)
    .sort((first, second) => first.receivedAt - second.receivedAt || compareText(first.id, second.id))
    .slice(0, Math.max(0, notices.length - limit))
    .map((notice) => notice.id);

/** The settings patch that marks notices read or unread, and the cards of finished turns with them. */
export const buildInboxSettings = (
  notices: readonly InboxNotice[],
  read: boolean,
  inboxValue: unknown,
  receipts: ReadReceipts | null | undefined,
  now: number = Date.now(),
): { readonly conversationInbox: ConversationInbox; readonly conversationReadReceipts: ReadReceipts } => {
  const inbox = mergeConversationInbox(inboxValue);
  const entries = notices.map((notice) => {
    const decidedAt = ownField(inbox, notice.id)?.readAt ?? 0;
    // There is nothing left to do about a stopped turn.
    const entry = { notice, read: read || notice.kind === "cancelled", readAt: Math.max(now, decidedAt + 1) };
    return [notice.id, entry] as const;
  });
  const replies = notices.filter((notice) => notice.kind === "done");
  const marks = replies.map(({ nodeId, canvasId, body }) =>
    readReceiptEntry(receipts, nodeId, read, { canvasId, ...(body !== undefined && { body }) }, now),
  );
  return { conversationInbox: Object.fromEntries(entries), conversationReadReceipts: Object.assign({}, ...marks) };
};
