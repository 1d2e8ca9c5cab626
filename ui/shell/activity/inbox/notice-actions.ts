/*
 * Saves what is done to notices and cards: read or unread, flagged, dismissed. What the user
 * clicks goes through changeForUser, which lets one change run at a time and turns a failure into
 * a banner. markNoticesRead and dismissNotices stay outside that gate and let a failed save reach
 * their caller, because openNotice calls them while `openingId` is set, when the gate would refuse
 * them. Settings are saved first, and toasts or list entries go only after that has succeeded.
 */
import { pickText } from "#engine/language/language-store.ts";
import { mergeConversationInbox } from "#engine/notices/conversation-inbox.ts";
import { buildInboxSettings, type InboxNotice } from "#engine/notices/inbox-notices.ts";
import { ownField } from "#engine/shared/plain-data.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import { appStore, setBanner } from "#ui/store/app-store.ts";
import { storeSession } from "#ui/store/store-session.ts";
import { activityState, dropToasts } from "./activity-state.ts";

/** The notices of one canvas, or with null all. */
export const scopeItems = (items: readonly InboxNotice[], canvasId: string | null): readonly InboxNotice[] =>
  canvasId === null ? items : items.filter((item) => item.canvasId === canvasId);

/**
 * Ids that are not in the list are passed over; if none is left, nothing is saved. Toasts are left
 * to the caller.
 */
export const markNoticesRead = async (ids: Iterable<string>): Promise<void> => {
  const wanted = new Set(ids);
  await saveReadState(
    activityInboxStore.getState().items.filter(({ id }) => wanted.has(id)),
    true,
  );
};

const saveReadState = async (notices: readonly InboxNotice[], read: boolean): Promise<void> => {
  if (notices.length === 0) return;
  const { settings } = appStore.getState();
  await saveSettings(
    buildInboxSettings(notices, read, settings?.conversationInbox, settings?.conversationReadReceipts),
  );
};

/** All that the open list stands for, whatever is searched or filtered there. */
export const markAllNoticesRead = (): Promise<void> => {
  // Fixed before the save, so a toast that arrives while it runs is not taken down with the
  // others.
  const { items, canvasId } = activityInboxStore.getState();
  const ids = new Set(scopeItems(items, canvasId).map(({ id }) => id));
  return changeForUser(
    async () => {
      await markNoticesRead(ids);
      dropToasts(({ id }) => ids.has(id));
    },
    pickText("标记已读失败，请重试。", "Could not mark activity read. Please retry."),
  );
};

export const toggleNoticeRead = (notice: InboxNotice): Promise<void> =>
  changeForUser(
    async () => {
      // A missing `read` counts as unread, so the first toggle saves true. `notice` keeps its old
      // value, and the next line therefore drops the toast only when the notice has just become
      // read.
      await saveReadState([notice], !notice.read);
      if (!notice.read) dropToasts(({ id }) => id === notice.id);
    },
    pickText("阅读状态保存失败，请重试。", "Could not save read status. Please retry."),
  );

export const toggleCardFlag = ({ nodeId }: Pick<InboxNotice, "nodeId">): Promise<void> =>
  changeForUser(
    () => {
      // Only a stored true counts as flagged. A card without an entry gets true, and the next
      // toggle writes false for it.
      const flagged = ownField(appStore.getState().settings?.flaggedCards ?? {}, nodeId) === true;
      return saveSettings({ flaggedCards: { [nodeId]: !flagged } });
    },
    pickText("标记保存失败，请重试。", "Could not save the flag. Please retry."),
  );

/** One at a time, and none while a notice is being opened. */
const changeForUser = async (change: () => Promise<void>, failure: string): Promise<void> => {
  // A refused change is dropped without a banner, not queued. No await stands between this check
  // and setting `saving`, so two calls cannot both pass.
  const { saving, openingId } = activityState.getState();
  if (saving || openingId !== null) return;
  const session = storeSession();
  activityState.setState({ saving: true });
  try {
    await change();
  } catch {
    if (!session.ended) setBanner(failure);
  } finally {
    // Once the session has ended, the state may already serve the next one and is left alone.
    if (!session.ended) activityState.setState({ saving: false });
  }
};

/** Removes them from the list of every device, for good. */
export const dismissNotices = async (ids: readonly string[]): Promise<void> => {
  const session = storeSession();
  const inbox = mergeConversationInbox(appStore.getState().settings?.conversationInbox);
  const listed = new Map(activityInboxStore.getState().items.map((item) => [item.id, item]));
  // A listed notice replaces the stored one, while the other fields of its entry are kept. One
  // that is only stored is marked as it is, and an id known to neither is skipped. The entry stays
  // with its mark instead of being deleted; takeRemoteFailures, for one, passes over a failure
  // that has an entry.
  const entries = ids.flatMap((id) => {
    const notice = listed.get(id);
    const entry = notice ? { ...ownField(inbox, id), notice } : ownField(inbox, id);
    return entry ? [[id, { ...entry, dismissed: true as const }] as const] : [];
  });
  if (entries.length > 0) await saveSettings({ conversationInbox: Object.fromEntries(entries) });
  if (!session.ended) activityInboxStore.dismissMany(ids);
};
