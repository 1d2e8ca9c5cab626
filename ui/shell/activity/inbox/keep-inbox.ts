import { pickText } from "#engine/language/language-store.ts";
import { type ConversationInbox, mergeConversationInbox } from "#engine/notices/conversation-inbox.ts";
import type { InboxCard } from "#engine/notices/derive-inbox-notices.ts";
import { type InboxNotice, staleReadNoticeIds } from "#engine/notices/inbox-notices.ts";
import { noticePreviewLength } from "#engine/notices/notice-preview.ts";
import { unreadFromReceipts } from "#engine/notices/unread-cards.ts";
import { overlayRemoteTurns } from "#engine/remote/devices/remote-turns.ts";
import { clipUnits } from "#engine/shared/clip-text.ts";
import { ownField } from "#engine/shared/plain-data.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { saveSettings } from "#ui/store/account/settings-actions.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore, setBanner } from "#ui/store/app-store.ts";
import { storeSession } from "#ui/store/store-session.ts";
import { dismissNotices } from "./notice-actions.ts";

/**
 * Keeps the list of notices in line with the cards, their read receipts and the synced inbox, and the synced inbox in
 * line with the list. What devices write there adds up to the same on all of them, so that they come to rest.
 */
export const keepInbox = (): Unsubscribe => {
  let isDue = false;
  let isSaving = false;
  let hasChanged = false;
  let isStopped = false;

  const look = (): void => {
    isDue = false;
    if (isStopped) return;
    takeRemoteFailures();
    reconcileInbox();
    hasChanged = true;
    if (!isSaving) void save();
  };
  /** A failed save changes nothing, and so waits for the next change. */
  const save = async (): Promise<void> => {
    isSaving = true;
    while (hasChanged && !isStopped) {
      hasChanged = false;
      await saveNews();
      if (!isStopped) await trim();
    }
    isSaving = false;
  };
  /** Changes that come together are looked at once. */
  const lookSoon = (): void => {
    if (isDue) return;
    isDue = true;
    queueMicrotask(look);
  };

  // Before any notice is taken in: one that was dealt with long ago would pass for new.
  look();
  const subscriptions = [
    appStore.subscribe((state, before) => inputs.some((key) => state[key] !== before[key]) && lookSoon()),
    activityInboxStore.subscribe((state, before) => state.items !== before.items && lookSoon()),
  ];
  return () => {
    isStopped = true;
    for (const unsubscribe of subscriptions) unsubscribe();
  };
};

const inputs = [
  "settings",
  "nodes",
  "unreadNodeCanvasIds",
  "completionSummaries",
  "remoteActivitySummaries",
] as const satisfies readonly (keyof AppState)[];

/** The cards of all canvases, as far as anybody knows them. */
export const allCards = ({
  completionSummaries,
  nodes,
  remoteActivitySummaries,
}: Pick<AppState, "completionSummaries" | "nodes" | "remoteActivitySummaries">): ReadonlyMap<
  string,
  InboxCard & { readonly id: string; readonly canvasId: string }
> => overlayRemoteTurns(new Map([...completionSummaries, ...nodes]), remoteActivitySummaries);

export const reconcileInbox = (): void => {
  const state = appStore.getState();
  const { settings } = state;
  if (!settings) return;
  const nodes = allCards(state);
  const context = { nodes, unreadNodeCanvasIds: unreadCards(state, nodes) };
  activityInboxStore.reconcileReadState(settings.conversationReadReceipts, context, settings.conversationInbox);
};

/** With those that have ended on a computer before sync has brought them. */
export const unreadCards = (
  {
    unreadNodeCanvasIds,
    remoteActivitySummaries,
    settings,
  }: Pick<AppState, "unreadNodeCanvasIds" | "remoteActivitySummaries" | "settings">,
  cards: ReturnType<typeof allCards>,
): AppState["unreadNodeCanvasIds"] => {
  if (remoteActivitySummaries.size === 0) return unreadNodeCanvasIds;
  const unread = unreadFromReceipts(cards.values(), settings?.conversationReadReceipts);
  const reported = [...unread].filter(([nodeId]) => remoteActivitySummaries.has(nodeId));
  return new Map([...unreadNodeCanvasIds, ...reported]);
};

/**
 * Turns that failed on a computer while nobody looked. They go by the id under which the engine tells of a failure, so
 * that each is listed once, whoever saw it first.
 */
const takeRemoteFailures = (): void => {
  const { remoteActivitySummaries, settings } = appStore.getState();
  const listed = new Set(activityInboxStore.getState().items.map(({ id }) => id));
  for (const { id: nodeId, canvasId, status, userMessage, assistantMessage } of remoteActivitySummaries.values()) {
    const id = `terminal:${nodeId}`;
    if (status !== "error" || listed.has(id)) continue;
    const inbox = settings?.conversationInbox ?? {};
    if (ownField(inbox, id) || ownField(inbox, `error:${nodeId}`)) continue;
    const previews = {
      promptPreview: clipUnits(userMessage, noticePreviewLength),
      body: clipUnits(assistantMessage, noticePreviewLength),
    };
    activityInboxStore.receive({ id, nodeId, canvasId, kind: "error", ...previews });
  }
};

const saveNews = async (): Promise<void> => {
  const { settings } = appStore.getState();
  if (!settings) return;
  const conversationInbox = missingEntries(activityInboxStore.getState().items, settings.conversationInbox);
  if (Object.keys(conversationInbox).length === 0) return;
  await tellingFailure(
    () => saveSettings({ conversationInbox }),
    pickText("通知保存失败，请重试。", "Could not save notifications. Please retry."),
  );
};

/** What the stored inbox would gain from the list. */
export const missingEntries = (items: readonly InboxNotice[], stored: unknown): ConversationInbox => {
  const inbox = mergeConversationInbox(stored);
  // Whether it was read is told by the receipts, and is worth no entry.
  const offered = items.map(({ read: _, ...notice }) => [notice.id, { notice }] as const);
  const merged = mergeConversationInbox(inbox, Object.fromEntries(offered));
  if (merged === inbox) return {};
  const missing = items.filter(({ id }) => ownField(merged, id) !== ownField(inbox, id));
  return Object.fromEntries(missing.map((notice) => [notice.id, { notice }]));
};

const trim = async (): Promise<void> => {
  const stale = staleReadNoticeIds(activityInboxStore.getState().items);
  if (stale.length === 0) return;
  await tellingFailure(
    () => dismissNotices(stale),
    pickText("动态清理失败，请重试。", "Could not trim activity. Please retry."),
  );
};

const tellingFailure = async (save: () => Promise<void>, failure: string): Promise<void> => {
  const session = storeSession();
  try {
    await save();
  } catch {
    if (!session.ended) setBanner(failure);
  }
};
