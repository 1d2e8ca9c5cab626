import { isPlainObject, isSameData, ownField, type PlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";
import { compareCodeUnits } from "#engine/shared/text-order.ts";
import { type MergedSetting, mergedSettingTime } from "./merged-setting.ts";

/** Whether a card's answer was read. `true` is the form of earlier versions: read, at an unknown time. */
export type ReadReceipt = true | DatedReadReceipt;

export interface DatedReadReceipt {
  readonly read: boolean;
  readonly at: number;
  readonly canvasId?: string;
  /** A preview of the answer, kept with an unread mark. */
  readonly body?: string;
}

/** By card id. */
export type ReadReceipts = Readonly<Record<string, ReadReceipt>>;

/** A card without a receipt was not read. */
export const isReadReceipt = (receipt: ReadReceipt | null | undefined): boolean =>
  receipt === true || receipt?.read === true;

/** The receipt of a card that the user marked unread. */
export const unreadMark = (receipt: ReadReceipt | undefined): DatedReadReceipt | undefined =>
  receipt && receipt !== true && !receipt.read ? receipt : undefined;

/** The cards that the user marked unread, each with its canvas. */
export const unreadMarks = (receipts: ReadReceipts): ReadonlyMap<string, string> => {
  const marks = new Map<string, string>();
  for (const nodeId in receipts) {
    const canvasId = unreadMark(receipts[nodeId])?.canvasId;
    if (canvasId) marks.set(nodeId, canvasId);
  }
  return marks;
};

/**
 * Normalises one receipts value, or merges two; each may be the map or its JSON text. Devices that merge the same values
 * agree, whatever the order. Returns the first value itself when the second adds nothing to it.
 */
export const mergeReadReceiptMaps = (first: unknown, second?: unknown): ReadReceipts =>
  joinReceipts(readReceipts(first), readReceipts(second));

/** Merges a patch into the current receipts. A plain `true` in it is dated first, so that it wins over what it replaces. */
export const normalizeReadReceipts = (current: unknown, patch: unknown, now: number = Date.now()): ReadReceipts => {
  const receipts = readReceipts(current);
  const dated = Object.entries(readReceipts(patch)).map(
    ([nodeId, receipt]) => [nodeId, receipt === true ? nextReceipt(receipts, nodeId, true, {}, now) : receipt] as const,
  );
  return joinReceipts(receipts, Object.fromEntries(dated));
};

/** A one-entry patch that marks a card read or unread, later than any mark before it. */
export const readReceiptEntry = (
  receipts: ReadReceipts | null | undefined,
  nodeId: string,
  read: boolean,
  extra: Omit<DatedReadReceipt, "read" | "at"> = {},
  now: number = Date.now(),
): ReadReceipts => ({ [nodeId]: nextReceipt(receipts ?? {}, nodeId, read, extra, now) });

const nextReceipt = (
  receipts: ReadReceipts,
  nodeId: string,
  read: boolean,
  extra: Omit<DatedReadReceipt, "read" | "at">,
  now: number,
): DatedReadReceipt => {
  const previous = readReceipt(ownField(receipts, nodeId));
  return { read, at: Math.max(now, receiptTime(previous) + 1), ...extra };
};

export const mergeReadReceiptValue = (
  local: unknown,
  remote: unknown,
  localUpdatedAt: number,
  remoteUpdatedAt: number,
): MergedSetting<ReadReceipts> => {
  const mine = readReceipts(local);
  const theirs = readReceipts(remote);
  const value = joinReceipts(mine, theirs);
  const upload = joinReceipts(theirs, mine) !== theirs;
  return { value, upload, updatedAt: mergedSettingTime(upload, value !== mine, localUpdatedAt, remoteUpdatedAt) };
};

/** Returns `receipts` itself when the others add nothing, which makes the common case free of copies. */
const joinReceipts = (receipts: ReadReceipts, others: ReadReceipts): ReadReceipts => {
  if (receipts === others) return receipts;
  let joined: Record<string, ReadReceipt> | null = null;
  for (const nodeId in others) {
    const mine = ownField(receipts, nodeId);
    const theirs = others[nodeId];
    if (!theirs || mine === theirs || (mine && prevails(mine, theirs))) continue;
    joined ??= { ...receipts };
    joined[nodeId] = theirs;
  }
  return joined ? remembered(joined) : receipts;
};

/** The later mark holds. At the same time a card is read only if both say so; what is left is decided by the text. */
const prevails = (mine: ReadReceipt, theirs: ReadReceipt): boolean => {
  const later = receiptTime(mine) - receiptTime(theirs);
  if (later !== 0) return later > 0;
  const mineRead = isReadReceipt(mine);
  if (mineRead !== isReadReceipt(theirs)) return !mineRead;
  return isSameData(mine, theirs) || compareCodeUnits(sortedText(mine), sortedText(theirs)) <= 0;
};

const receiptTime = (receipt: ReadReceipt | undefined): number =>
  receipt === undefined || receipt === true ? 0 : receipt.at;

/** The same for equal receipts, also when their fields come in another order. */
const sortedText = (receipt: ReadReceipt): string =>
  JSON.stringify(receipt === true ? receipt : Object.entries(receipt).sort(([a], [b]) => compareCodeUnits(a, b)));

/** The receipts of an outside value. Returns the value itself when it is in order, so that it is checked without a copy. */
const readReceipts = (value: unknown): ReadReceipts => {
  const found = plainObjectFrom(value) ?? {};
  if (isKnown(found)) return found;
  if (isReceiptsMap(found)) return remembered(found);
  const receipts = Object.entries(found).flatMap(([nodeId, receipt]) => {
    const readable = nodeId === "__proto__" ? undefined : readReceipt(receipt);
    return readable ? [[nodeId, readable] as const] : [];
  });
  return Object.fromEntries(receipts);
};

/** Maps that are in order. They are read-only, so one look at their thousands of receipts is enough. */
const knownMaps = new WeakSet<object>();

const isKnown = (map: PlainObject): map is ReadReceipts => knownMaps.has(map);

const remembered = (receipts: ReadReceipts): ReadReceipts => {
  knownMaps.add(receipts);
  return receipts;
};

const isReceiptsMap = (map: Readonly<Record<string, unknown>>): map is ReadReceipts => {
  for (const nodeId in map) if (nodeId === "__proto__" || !isReceipt(map[nodeId])) return false;
  return true;
};

const isReceipt = (value: unknown): value is ReadReceipt =>
  value === true ||
  (isPlainObject(value) &&
    typeof value.read === "boolean" &&
    Number.isFinite(value.at) &&
    isTextOrAbsent(value, "canvasId") &&
    isTextOrAbsent(value, "body"));

const isTextOrAbsent = (record: PlainObject, field: string): boolean =>
  !(field in record) || typeof record[field] === "string";

/** A damaged record keeps what can be read of it. Without a usable time it is the oldest of all. */
const readReceipt = (value: unknown): ReadReceipt | undefined => {
  if (isReceipt(value)) return value;
  if (!isPlainObject(value)) return undefined;
  const { read, at, canvasId, body, ...more } = value;
  return {
    ...more,
    read: read === true,
    at: Number.isFinite(at) ? Number(at) : 0,
    ...(typeof canvasId === "string" && { canvasId }),
    ...(typeof body === "string" && { body }),
  };
};
