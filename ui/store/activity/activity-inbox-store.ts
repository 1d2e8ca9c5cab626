import { createStore } from "zustand";
import { type ConversationInbox, mergeConversationInbox } from "#engine/notices/conversation-inbox.ts";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { deriveInboxNotices, type InboxContext } from "#engine/notices/derive-inbox-notices.ts";
import { applyInboxToNotices, type InboxNotice, mergeInboxNotice } from "#engine/notices/inbox-notices.ts";
import { isSameData, ownField } from "#engine/shared/plain-data.ts";

export interface ActivityInboxState {
  readonly items: readonly InboxNotice[];
  readonly open: boolean;
  /** Whose inbox is open; null for that of all canvases. */
  readonly canvasId: string | null;
}

const empty: ActivityInboxState = { items: [], open: false, canvasId: null };
const store = createStore(() => empty);

/** A notice that was here once and has left the list stays away. So do late notices of what was deleted. */
const seenNoticeIds = new Set<string>();
const removedNodeIds = new Set<string>();
const removedCanvasIds = new Set<string>();

const isRemoved = ({ nodeId, canvasId }: Pick<ConversationNotice, "nodeId" | "canvasId">): boolean =>
  removedNodeIds.has(nodeId) || removedCanvasIds.has(canvasId);

/** Older versions note a failed turn a second time, under an id of their own. */
const isToldTwice = ({ id, nodeId }: InboxNotice, inbox: ConversationInbox): boolean =>
  id === `error:${nodeId}` && ownField(inbox, `terminal:${nodeId}`)?.notice.kind === "error";

const show = (items: readonly InboxNotice[]): void => {
  for (const { id } of items) seenNoticeIds.add(id);
  if (!isSameData(items, store.getState().items)) store.setState({ items });
};

const drop = (goes: (notice: InboxNotice) => boolean): void =>
  show(store.getState().items.filter((item) => !goes(item)));

/** The notices of the account on screen. */
export const activityInboxStore = {
  ...store,
  isRemoved,

  receive(notice: ConversationNotice): void {
    if (!isRemoved(notice)) show(mergeInboxNotice(store.getState().items, seenNoticeIds, notice, Date.now()));
  },

  /** Brings the list in line with what is synced: the stored inbox, the read receipts, the cards. */
  reconcileReadState(receipts: unknown, context: InboxContext, storedInbox: unknown): void {
    const inbox = mergeConversationInbox(storedInbox);
    const listed = applyInboxToNotices(store.getState().items, storedInbox, inbox);
    const derived = deriveInboxNotices(listed, seenNoticeIds, receipts, context);
    const isShown = (notice: InboxNotice): boolean =>
      !isRemoved(notice) && !(notice.read && inbox[notice.id]?.dismissed) && !isToldTwice(notice, inbox);
    show(derived.filter(isShown));
  },

  dismiss: (noticeId: string): void => drop(({ id }) => id === noticeId),

  dismissMany(noticeIds: readonly string[]): void {
    const dismissed = new Set(noticeIds);
    drop(({ id }) => dismissed.has(id));
  },

  removeNodes(nodeIds: Iterable<string>): void {
    for (const id of nodeIds) removedNodeIds.add(id);
    drop(isRemoved);
  },

  removeCanvas(canvasId: string): void {
    removedCanvasIds.add(canvasId);
    drop(isRemoved);
    if (store.getState().canvasId === canvasId) store.setState({ open: false, canvasId: null });
  },

  /** An undo brought them back: their notices count again. */
  restore(canvasId: string, nodeIds: Iterable<string>): void {
    removedCanvasIds.delete(canvasId);
    for (const id of nodeIds) removedNodeIds.delete(id);
  },

  setOpen: (open: boolean): void => store.setState({ open, canvasId: null }),

  openCanvasInbox: (canvasId: string): void => store.setState({ open: true, canvasId }),

  reset(): void {
    for (const ids of [seenNoticeIds, removedNodeIds, removedCanvasIds]) ids.clear();
    store.setState(empty);
  },
};
