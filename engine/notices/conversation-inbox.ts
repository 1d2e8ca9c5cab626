import { clipCodePoints, clipUnits } from "#engine/shared/clip-text.ts";
import { isPlainObject, isSameData, ownField, type PlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";
import { compareCodeUnits, compareText } from "#engine/shared/text-order.ts";
import { type NoticeKind, noticeKinds, pickNoticeBody } from "./conversation-notice.ts";
import { type MergedSetting, mergedSettingTime } from "./merged-setting.ts";
import { noticePreviewLength } from "./notice-preview.ts";
import { mergeQuestionActivity, type QuestionActivity } from "./question-activity.ts";

/** By notice id. */
export type ConversationInbox = Readonly<Record<string, InboxEntry>>;

export interface InboxEntry extends ReadMark {
  readonly notice: StoredNotice;
  /** Removed by the user; stays true in every merge. */
  readonly dismissed?: true;
}

/** What a notice keeps in the synced inbox. */
export interface StoredNotice {
  readonly id: string;
  readonly nodeId: string;
  readonly canvasId: string;
  readonly kind: NoticeKind;
  readonly receivedAt: number;
  readonly body?: string;
  readonly promptPreview?: string;
  readonly questionPreview?: string;
  readonly questionActivity?: QuestionActivity;
}

interface ReadMark {
  readonly read?: boolean;
  /** When the user decided; only a decision with a time can make an entry unread again. */
  readonly readAt?: number;
}

/**
 * Merges any number of inbox values, each the map or its JSON text. Devices that merge the same values agree, whatever the
 * order. Returns the first value itself when the others add nothing to it.
 */
export const mergeConversationInbox = (...values: readonly unknown[]): ConversationInbox => {
  const [first, ...others] = values;
  return others.reduce<ConversationInbox>(
    (inbox, other) => joinInboxes(inbox, readInbox(other, inbox)).value,
    readInbox(first),
  );
};

export const mergeInboxSetting = (
  local: unknown,
  remote: unknown,
  localUpdatedAt: number,
  remoteUpdatedAt: number,
): MergedSetting<ConversationInbox> => {
  const mine = readInbox(local);
  const { value, theirsLacks, shared } = joinInboxes(mine, readInbox(remote, mine));
  const upload = theirsLacks || shared < Object.keys(mine).length;
  const updatedAt = mergedSettingTime(upload, value !== mine, localUpdatedAt, remoteUpdatedAt);
  return { value, upload, updatedAt };
};

interface JoinedInbox {
  /** The first inbox itself when the other adds nothing, which makes the common case free of copies. */
  readonly value: ConversationInbox;
  /** How many entries both have, and whether the other's lack something of `value`. */
  readonly shared: number;
  readonly theirsLacks: boolean;
}

const joinInboxes = (inbox: ConversationInbox, other: ConversationInbox): JoinedInbox => {
  const changes = new Map<string, InboxEntry>();
  const added: string[] = [];
  let theirsLacks = false;
  let shared = 0;
  for (const id in other) {
    const theirs = other[id];
    if (!theirs) continue;
    const mine = ownField(inbox, id);
    if (mine) shared += 1;
    else added.push(id);
    if (mine && isSameData(mine, theirs)) continue;
    const entry = mine ? joinEntries(mine, theirs) : theirs;
    theirsLacks ||= entry !== theirs && !isSameData(withoutReplyBody(entry), withoutReplyBody(theirs));
    if (entry !== mine) changes.set(id, entry);
  }
  if (changes.size === 0) return { value: inbox, shared, theirsLacks };
  const ids = Object.keys(inbox);
  const ordered = added.length > 0 ? [...ids, ...added].sort(compareText) : ids;
  const value = remembered(gather(ordered, (id) => changes.get(id) ?? inbox[id]));
  return { value, shared, theirsLacks };
};

/** Another preview of the same answer is not worth an upload: devices cut and choose them differently. */
const withoutReplyBody = (entry: InboxEntry): InboxEntry =>
  entry.notice.kind === "done" ? { ...entry, notice: { ...entry.notice, body: undefined } } : entry;

const joinEntries = (mine: InboxEntry, theirs: InboxEntry): InboxEntry => {
  const notice = joinNotices(mine.notice, theirs.notice);
  const entry = inboxEntry(
    isSameData(notice, mine.notice) ? mine.notice : notice,
    mine.dismissed === true || theirs.dismissed === true,
    joinReadMarks(mine, theirs),
  );
  return isSameData(entry, mine) ? mine : entry;
};

const joinNotices = (mine: StoredNotice, theirs: StoredNotice): StoredNotice => {
  const base = compareCodeUnits(coreText(mine), coreText(theirs)) <= 0 ? mine : theirs;
  return storedNotice({
    ...base,
    receivedAt: Math.max(mine.receivedAt, theirs.receivedAt),
    body: base.kind === "done" ? pickNoticeBody(...[mine.body, theirs.body].sort()) : base.body,
    promptPreview: firstText(mine.promptPreview, theirs.promptPreview),
    questionPreview: firstText(mine.questionPreview, theirs.questionPreview),
    questionActivity: mergeQuestionActivity(mine.questionActivity, theirs.questionActivity),
  });
};

/** Without the time: it grows with each merge, and a choice that hangs on it would change with the order of merges. */
const coreText = ({ nodeId, canvasId, kind, body }: StoredNotice): string =>
  JSON.stringify({ nodeId, canvasId, kind, body });

const firstText = (mine: string | undefined, theirs: string | undefined): string | undefined =>
  [mine, theirs].filter((text) => text !== undefined).sort()[0];

/** The later decision holds; of two at the same time, "unread". Without a time, "read" stands until a decision. */
const joinReadMarks = (mine: ReadMark, theirs: ReadMark): ReadMark => {
  const later = (mine.readAt ?? 0) - (theirs.readAt ?? 0);
  if (later !== 0) return later > 0 ? mine : theirs;
  return mine.readAt ? (mine.read ? theirs : mine) : mine.read ? mine : theirs;
};

/**
 * The entries of an outside value in their stored form. Returns the value itself when it has that form already. Entries that
 * `known` holds too are taken from there, which is most of a pull.
 */
const readInbox = (value: unknown, known: ConversationInbox = {}): ConversationInbox => {
  const found = plainObjectFrom(value) ?? {};
  if (isKnownInbox(found)) return found;
  const inbox: Record<string, InboxEntry> = {};
  let changed = false;
  for (const id in found) {
    const same = ownField(known, id);
    const entry = same && isSameData(same, found[id]) ? same : readEntry(id, found[id]);
    if (entry) inbox[id] = entry;
    changed ||= !entry || entry !== found[id];
  }
  const ordered = inOrder(inbox);
  return remembered(changed || ordered !== inbox ? ordered : (found as ConversationInbox));
};

/** Inboxes in their stored form. They are read-only, so one look at their thousands of entries is enough. */
const knownInboxes = new WeakSet<object>();

const isKnownInbox = (value: PlainObject): value is ConversationInbox => knownInboxes.has(value);

const remembered = (inbox: ConversationInbox): ConversationInbox => {
  knownInboxes.add(inbox);
  return inbox;
};

const readEntry = (id: string, value: unknown): InboxEntry | null => {
  if (id === "__proto__" || !isPlainObject(value) || !isPlainObject(value.notice)) return null;
  const notice = readNotice(id, value.notice);
  const entry = notice && inboxEntry(notice, value.dismissed === true, readReadMark(value, value.notice));
  return isSameData(entry, value) ? (value as unknown as InboxEntry) : entry;
};

const readNotice = (id: string, value: PlainObject): StoredNotice | null => {
  const { nodeId, canvasId, receivedAt } = value;
  const kind = noticeKinds.find((known) => known === value.kind);
  if (value.id !== id || typeof nodeId !== "string" || typeof canvasId !== "string" || !kind) return null;
  if (typeof receivedAt !== "number" || !Number.isFinite(receivedAt)) return null;
  const body = typeof value.body === "string" ? clipUnits(value.body, noticePreviewLength) : undefined;
  return storedNotice({
    id,
    nodeId,
    canvasId,
    kind,
    receivedAt,
    body: kind === "done" ? pickNoticeBody(body) : body,
    promptPreview: readPreview(value.promptPreview),
    questionPreview: readPreview(value.questionPreview),
    questionActivity: mergeQuestionActivity(value.questionActivity),
  });
};

const readPreview = (value: unknown): string | undefined =>
  typeof value === "string" && value ? clipCodePoints(value, noticePreviewLength) : undefined;

const readReadMark = ({ read, readAt }: PlainObject, notice: PlainObject): ReadMark => {
  if (typeof read === "boolean" && Number.isSafeInteger(readAt) && Number(readAt) > 0) {
    return { read, readAt: Number(readAt) };
  }
  return read === true || notice.read === true ? { read: true } : {};
};

const inboxEntry = (notice: StoredNotice, dismissed: boolean, { read, readAt }: ReadMark): InboxEntry => ({
  notice,
  ...(dismissed && { dismissed }),
  ...(read !== undefined && { read }),
  ...(readAt !== undefined && { readAt }),
});

/** The stored fields in their stored order, without empty ones. */
const storedNotice = (notice: StoredNotice): StoredNotice => ({
  id: notice.id,
  nodeId: notice.nodeId,
  canvasId: notice.canvasId,
  kind: notice.kind,
  receivedAt: notice.receivedAt,
  ...(notice.body !== undefined && { body: notice.body }),
  ...(notice.promptPreview !== undefined && { promptPreview: notice.promptPreview }),
  ...(notice.questionPreview !== undefined && { questionPreview: notice.questionPreview }),
  ...(notice.questionActivity !== undefined && { questionActivity: notice.questionActivity }),
});

const inOrder = (inbox: ConversationInbox): ConversationInbox => {
  const ids = Object.keys(inbox);
  if (ids.every((id, index) => index === 0 || compareText(ids[index - 1] ?? "", id) < 0)) return inbox;
  return gather(ids.sort(compareText), (id) => inbox[id]);
};

const gather = (ids: readonly string[], entryOf: (id: string) => InboxEntry | undefined): ConversationInbox => {
  const inbox: Record<string, InboxEntry> = {};
  for (const id of ids) {
    const entry = entryOf(id);
    if (entry) inbox[id] = entry;
  }
  return inbox;
};
