/*
 * Rebuilds the inbox list from three sources: the notices already listed, the read receipts and,
 * when a context is given, the cards themselves. Stopped cards are settled first, then each
 * remaining card with a reply or an unread state gets at most one reply notice, and the other
 * kinds pass through before all are sorted. For a reply, an unread mark comes before a listed
 * notice, which comes before a newly made completion; a known card then supplies the final id and
 * texts. Running turns are put in by a separate pass over a finished list. New arrays and notices
 * are built, so the lists passed in stay as they were.
 */
import { clipUnits } from "#engine/shared/clip-text.ts";
import { groupBy } from "#engine/shared/group-by.ts";
import { ownField } from "#engine/shared/plain-data.ts";
import { compareInboxNotices, type InboxNotice } from "./inbox-notices.ts";
import { noticePreviewLength } from "./notice-preview.ts";
import {
  type DatedReadReceipt,
  isReadReceipt,
  mergeReadReceiptMaps,
  type ReadReceipt,
  unreadMark,
  unreadMarks,
} from "./read-receipts.ts";
import type { UnreadCards } from "./unread-cards.ts";

/** What is read here of a card. */
export interface InboxCard {
  readonly status: string;
  /**
   * A stopped card without a canvas gets no notice, since a notice has to name one.
   */
  readonly canvasId?: string | null;
  readonly userMessage?: string | null;
  readonly assistantMessage?: string | null;
  readonly createdAt?: number | null;
}

export interface InboxContext {
  /** The unread cards of every canvas, each with its canvas. */
  readonly unreadNodeCanvasIds: UnreadCards;
  readonly nodes: ReadonlyMap<string, InboxCard>;
}

/**
 * Rebuilds the list of notices from what the cards and their read receipts say: one reply for each card, in the read state
 * of the card, and one stopped turn for each card that was stopped. Without a context only the receipts are known.
 */
export const deriveInboxNotices = (
  notices: readonly InboxNotice[],
  seenNoticeIds: ReadonlySet<string>,
  receiptsValue: unknown,
  context?: InboxContext,
  now: number = Date.now(),
): readonly InboxNotice[] => {
  const receipts = mergeReadReceiptMaps(receiptsValue);
  // This comes first because its card ids keep a stopped card from also getting a reply, and
  // replace the listed "cancelled" notices of the same card.
  const stopped = stoppedNotices(notices, context, now);
  const stoppedNodeIds = new Set(stopped.map((notice) => notice.nodeId));
  const replies = groupBy(
    notices.filter((notice) => notice.kind === "done"),
    (notice) => notice.nodeId,
  );
  // With a context its unread set decides, even against the receipts; the marks in the receipts
  // stand in only when there is none.
  const unreadNodeIds = context ? context.unreadNodeCanvasIds.keys() : unreadMarks(receipts).keys();
  // The set joins both sources, so a card that has a listed reply and is unread as well is still
  // handled once.
  const current = [...new Set([...replies.keys(), ...unreadNodeIds])]
    .filter((nodeId) => !stoppedNodeIds.has(nodeId))
    .flatMap((nodeId) => {
      const known = { nodeId, receipt: ownField(receipts, nodeId), card: context?.nodes.get(nodeId), context };
      return replyNotice(replies.get(nodeId) ?? [], known, seenNoticeIds, now) ?? [];
    });
  const others = notices
    .filter((notice) => notice.kind !== "done" && !(notice.kind === "cancelled" && stoppedNodeIds.has(notice.nodeId)))
    .map((notice) => (notice.kind === "cancelled" ? { ...notice, read: true } : notice));
  return [...others, ...stopped, ...current].sort(compareInboxNotices);
};

const stoppedNotices = (
  notices: readonly InboxNotice[],
  context: InboxContext | undefined,
  now: number,
): readonly InboxNotice[] => {
  // The time told before is kept under the same id. A card without createdAt would otherwise take
  // a new `now` on each run and move in the list.
  const receivedAt = new Map(notices.map((notice) => [notice.id, notice.receivedAt]));
  return Array.from(context?.nodes ?? []).flatMap(([nodeId, card]) => {
    if (card.status !== "cancelled" || !card.canvasId) return [];
    const id = `cancelled:${nodeId}`;
    return {
      id,
      nodeId,
      canvasId: card.canvasId,
      kind: "cancelled" as const,
      read: true,
      receivedAt: receivedAt.get(id) ?? card.createdAt ?? now,
      ...previews(card.userMessage, card.assistantMessage),
    };
  });
};

interface KnownCard {
  /**
   * `card` can be undefined even with a context, when its `nodes` lack the id.
   */
  readonly nodeId: string;
  readonly receipt: ReadReceipt | undefined;
  readonly card: InboxCard | undefined;
  readonly context: InboxContext | undefined;
}

/** The one notice of a card's finished turn, if it has any. */
const replyNotice = (
  listed: readonly InboxNotice[],
  known: KnownCard,
  seenNoticeIds: ReadonlySet<string>,
  now: number,
): InboxNotice | undefined => {
  // Only the first in sort order goes on; the card's other listed replies are dropped.
  const newest = [...listed].sort(compareInboxNotices)[0];
  const reply =
    markedUnread(listed, newest, known, seenNoticeIds) ??
    (newest ? withReadState(newest, known) : completed(known, now));
  // Without a card the notice keeps its own id and texts.
  return reply && known.card ? fromCard(reply, known.card, known.receipt) : reply;
};

/** A card that the user marked unread, unless the list has that mark already. */
const markedUnread = (
  listed: readonly InboxNotice[],
  newest: InboxNotice | undefined,
  { nodeId, receipt, card, context }: KnownCard,
  seenNoticeIds: ReadonlySet<string>,
): InboxNotice | undefined => {
  const mark = unreadMark(receipt);
  // A context in which the card is no longer unread overrules an old mark.
  if (!mark?.canvasId || (context && !context.unreadNodeCanvasIds.has(nodeId))) return undefined;
  const id = unreadMarkId(nodeId, mark);
  // Seen ids count only without a context; with one, its unread set has the say.
  if (listed.some((notice) => notice.id === id) || (!context && seenNoticeIds.has(id))) return undefined;
  return {
    id,
    nodeId,
    canvasId: mark.canvasId,
    kind: "done",
    read: false,
    receivedAt: newest?.receivedAt ?? card?.createdAt ?? mark.at,
    ...previews(card?.userMessage || listed[0]?.promptPreview, mark.body),
  };
};

/** A finished turn that nobody read and that no notice told of. */
const completed = ({ nodeId, receipt, card, context }: KnownCard, now: number): InboxNotice | undefined => {
  const canvasId = context?.unreadNodeCanvasIds.get(nodeId);
  // Without a context there is no canvas to name, so nothing is made up. A read receipt also stops
  // it, even if the unread set still holds the card.
  if (canvasId === undefined || isReadReceipt(receipt)) return undefined;
  return {
    id: `completion:${nodeId}`,
    nodeId,
    canvasId,
    kind: "done",
    receivedAt: card?.createdAt ?? now,
    ...previews(card?.userMessage, card?.assistantMessage || card?.userMessage),
  };
};

/**
 * A read receipt wins over everything else. Next, a "done" card missing from the unread set is
 * read; then an unread card or mark makes the notice unread. If none applies, as for an unmarked
 * notice without a context, the listed state stands.
 */
const withReadState = (notice: InboxNotice, { nodeId, receipt, card, context }: KnownCard): InboxNotice => {
  const unread = context?.unreadNodeCanvasIds.has(nodeId) ?? false;
  if (isReadReceipt(receipt) || (card?.status === "done" && !unread)) return { ...notice, read: true };
  return unread || unreadMark(receipt) ? { ...notice, read: false } : notice;
};

/**
 * The id no longer depends on the listed notice: card "a" marked unread at 5 gives "unread:a:5",
 * and without a mark "completion:a". Repeated runs therefore agree. Texts fall through on empty
 * strings too, so a card with no answer yet shows the user's message as its body.
 */
const fromCard = (notice: InboxNotice, card: InboxCard, receipt: ReadReceipt | undefined): InboxNotice => {
  const { nodeId, canvasId, kind, read, receivedAt } = notice;
  const mark = unreadMark(receipt);
  return {
    id: mark ? unreadMarkId(nodeId, mark) : `completion:${nodeId}`,
    nodeId,
    canvasId,
    kind,
    receivedAt,
    ...(read !== undefined && { read }),
    ...previews(card.userMessage || notice.promptPreview, mark?.body || card.assistantMessage || card.userMessage),
  };
};

/**
 * Empty texts leave their field out altogether instead of storing an empty or undefined one.
 */
const previews = (prompt: string | null | undefined, body: string | null | undefined) => ({
  ...(prompt && { promptPreview: clipUnits(prompt, noticePreviewLength) }),
  ...(body && { body: clipUnits(body, noticePreviewLength) }),
});

/**
 * The time is part of the id, so marking the same card again later gives a notice that was not
 * seen before.
 */
const unreadMarkId = (nodeId: string, mark: DatedReadReceipt): string => `unread:${nodeId}:${mark.at}`;

/** What is read here of a card whose turn runs. */
export interface RunningCard extends Omit<InboxCard, "status"> {
  readonly id: string;
  readonly canvasId: string;
}

/** The list with one notice for each running turn in place of what was told of the card before. */
export const addRunningNotices = (
  notices: readonly InboxNotice[],
  runningCards: readonly RunningCard[],
): readonly InboxNotice[] => {
  const running = new Set(runningCards.map((card) => card.id));
  // "input" and "approval" are not listed here, so a question that the running turn waits on stays
  // visible.
  const ended = (notice: InboxNotice) =>
    notice.kind === "done" || notice.kind === "cancelled" || notice.kind === "error";
  // The running notices go at the end and the result is not sorted again; one without createdAt
  // carries time 0.
  return [
    ...notices.filter((notice) => !(running.has(notice.nodeId) && ended(notice))),
    ...runningCards.map((card) => ({
      id: `running:${card.id}`,
      nodeId: card.id,
      canvasId: card.canvasId,
      kind: "done" as const,
      receivedAt: card.createdAt ?? 0,
      ...previews(card.userMessage, undefined),
      read: true,
      running: true as const,
    })),
  ];
};
