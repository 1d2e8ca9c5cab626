import { ownField } from "#engine/shared/plain-data.ts";
import { isReadReceipt, mergeReadReceiptMaps, type ReadReceipts, unreadMarks } from "./read-receipts.ts";

/** What is read here of a card. */
export interface UnreadCard {
  readonly id: string;
  readonly status: string;
  readonly parentId?: string | null;
  readonly historyImported?: boolean;
}

/** The unread cards of all canvases, each with its canvas. */
export type UnreadCards = ReadonlyMap<string, string>;

/**
 * The finished cards that nobody read. Without a receipt a card counts as read when the conversation went on from it or
 * when it was imported.
 */
export const completedUnreadNodeIds = (cards: Iterable<UnreadCard>, receipts: ReadReceipts): ReadonlySet<string> => {
  const all = [...cards];
  const answered = new Set(all.map((card) => card.parentId));
  const unread = all.filter((card) => {
    if (card.status !== "done") return false;
    const receipt = ownField(receipts, card.id);
    return receipt ? !isReadReceipt(receipt) : !card.historyImported && !answered.has(card.id);
  });
  return new Set(unread.map((card) => card.id));
};

/** From the summaries of all cards. */
export const unreadFromReceipts = (
  cards: Iterable<UnreadCard & { readonly canvasId: string }>,
  receiptsValue: unknown,
): UnreadCards => {
  const receipts = mergeReadReceiptMaps(receiptsValue);
  const all = [...cards];
  const known = new Set(all.map((card) => card.id));
  const completed = completedUnreadNodeIds(all, receipts);
  return new Map([
    ...all.filter((card) => completed.has(card.id)).map((card) => [card.id, card.canvasId] as const),
    ...[...unreadMarks(receipts)].filter(([nodeId]) => !known.has(nodeId)),
  ]);
};

/**
 * What is unread after a change of the receipts or of the open canvas, whose cards are the only ones loaded. The map itself
 * when nothing changed.
 */
export const computeUnread = (
  cards: Iterable<UnreadCard>,
  currentCanvasId: string | null,
  receiptsValue: unknown,
  unread: UnreadCards,
): UnreadCards => {
  const receipts = mergeReadReceiptMaps(receiptsValue);
  const loaded = new Map(Array.from(cards, (card) => [card.id, card]));
  const next = new Map<string, string>();
  for (const [nodeId, canvasId] of unread) {
    const status = loaded.get(nodeId)?.status;
    const undecided = canvasId !== currentCanvasId || status === undefined || status === "streaming";
    if (undecided && !isReadReceipt(ownField(receipts, nodeId))) next.set(nodeId, canvasId);
  }
  for (const [nodeId, canvasId] of unreadMarks(receipts)) if (canvasId !== currentCanvasId) next.set(nodeId, canvasId);
  if (currentCanvasId) {
    for (const nodeId of completedUnreadNodeIds(loaded.values(), receipts)) next.set(nodeId, currentCanvasId);
  }
  const isSame = unread.size === next.size && [...next].every(([nodeId, canvasId]) => unread.get(nodeId) === canvasId);
  return isSame ? unread : next;
};
