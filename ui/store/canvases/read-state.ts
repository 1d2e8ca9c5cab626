/*
 * Works out which cards are unread and saves the marks for it with the settings. The receipts in
 * the settings are the lasting record, and unreadNodeCanvasIds, from card to canvas, is derived
 * from them and the engine's summaries. Reading a card changes the store first and saves after,
 * while marking it unread waits for the save. A refresh rebuilds the whole map, and keeps cards
 * that turned unread while its request was on the way.
 */
import { pickText } from "#engine/language/language-store.ts";
import { noticePreview } from "#engine/notices/notice-preview.ts";
import { isReadReceipt, type ReadReceipt, type ReadReceipts, readReceiptEntry } from "#engine/notices/read-receipts.ts";
import { unreadFromReceipts } from "#engine/notices/unread-cards.ts";
import { isSameData, ownField } from "#engine/shared/plain-data.ts";
import { saveSettings } from "../account/settings-actions.ts";
import { activityInboxStore } from "../activity/activity-inbox-store.ts";
import type { AppState } from "../app-state.ts";
import { appStore, setBanner } from "../app-store.ts";
import { withoutEntry } from "../immutable-updates.ts";
import { storeSession } from "../store-session.ts";
import { shareStructure } from "../structural-sharing.ts";

/** Works out anew which cards are unread, on all canvases. */
export const refreshUnreadNodes = async (): Promise<void> => {
  const session = storeSession();
  const isNewest = session.unreadRequests.begin();
  // Kept from before the request, so that cards which became unread during it can be told apart
  // afterwards.
  const unreadBefore = appStore.getState().unreadNodeCanvasIds;
  const [listed, deletedIds] = await Promise.all([api.node.completionSummary(), api.node.deletedIds()]);
  if (session.ended || !isNewest()) return;
  activityInboxStore.removeNodes(deletedIds);
  // Works on the state at the time of writing, so a card read during the request already has its
  // receipt and is left out.
  appStore.setState((state) => {
    const canvasIds = new Set(state.canvases.map(({ id }) => id));
    const summaries = new Map(listed.filter((card) => canvasIds.has(card.canvasId)).map((card) => [card.id, card]));
    const deleted = new Set(deletedIds);
    // A card found by both ways ends up once in the map. Cards of canvases not in the store's list
    // are left out, so that list has to be up to date first, as refreshCanvases sees to.
    const unread = [
      ...unreadFromReceipts(summaries.values(), receiptsOf(state)),
      ...completedMeanwhile(state, unreadBefore, summaries),
    ].filter(([nodeId, canvasId]) => canvasIds.has(canvasId) && !deleted.has(nodeId));
    return {
      completionSummaries: shareStructure(state.completionSummaries, summaries),
      unreadNodeCanvasIds: shareStructure(state.unreadNodeCanvasIds, new Map(unread)),
    };
  });
};

/** The unread cards whose end was heard of while the summaries may not know of it. */
const completedMeanwhile = (
  state: AppState,
  unreadBefore: AppState["unreadNodeCanvasIds"],
  summaries: AppState["completionSummaries"],
): readonly (readonly [string, string])[] =>
  [...state.unreadNodeCanvasIds].filter(([nodeId, canvasId]) => {
    // A card the summaries do not know counts as still streaming, so its mark is kept until they
    // catch up.
    const status = summaries.get(nodeId)?.status ?? "streaming";
    // A card that became unread during the request had no entry before, so it stays whatever its
    // summary says. One that was unread all along stays only while its summary lags behind.
    // Otherwise the receipts alone decide.
    return !wasRead(state, nodeId) && (unreadBefore.get(nodeId) !== canvasId || status === "streaming");
  });

export const markNodeRead = (nodeId: string | null): void => {
  if (nodeId === null) return;
  const state = appStore.getState();
  // Only a finished card among the loaded ones gets a receipt, and no second one once it counts as
  // read. The unread mark below goes in either case.
  if (state.nodes.get(nodeId)?.status === "done" && !wasRead(state, nodeId)) void saveReadReceipt(nodeId, state);
  if (state.unreadNodeCanvasIds.has(nodeId)) {
    appStore.setState((now) => ({ unreadNodeCanvasIds: withoutEntry(now.unreadNodeCanvasIds, nodeId) }));
  }
};

const saveReadReceipt = async (nodeId: string, state: AppState): Promise<void> => {
  const session = storeSession();
  // Taken from the state before the change, as this is what a failed save goes back to. Undefined
  // means there was no receipt.
  const before = ownField(receiptsOf(state), nodeId);
  const entry = readReceiptEntry(receiptsOf(state), nodeId, true);
  // Runs before the first wait, so the card counts as read at once and a second call does not save
  // again.
  holdReceipt(nodeId, entry[nodeId]);
  try {
    await saveSettings({ conversationReadReceipts: entry });
  } catch {
    if (session.ended) return;
    const now = appStore.getState();
    // Undone only while the store still holds the receipt set here. A different one that came
    // during the save stays.
    if (isSameData(ownField(receiptsOf(now), nodeId), entry[nodeId])) holdReceipt(nodeId, before);
    // The banner asks to reopen the card, which makes sense only while the card is among those
    // loaded.
    if (!now.nodes.has(nodeId)) return;
    setBanner(
      pickText(
        "已读状态保存失败，请重新打开卡片重试。",
        "Could not save read status. Please reopen the card to retry.",
      ),
    );
  }
};

const holdReceipt = (nodeId: string, receipt: ReadReceipt | undefined): void => {
  const { settings } = appStore.getState();
  if (!settings) return;
  // Taking the old entry out first means that an undefined receipt removes it altogether.
  const { [nodeId]: _, ...others } = settings.conversationReadReceipts;
  const conversationReadReceipts = receipt ? { ...others, [nodeId]: receipt } : others;
  appStore.setState({ settings: { ...settings, conversationReadReceipts } });
};

/** The mark shows once it is saved. Only a finished card can have one. */
export const markNodeUnread = async (nodeId: string): Promise<void> => {
  const session = storeSession();
  const state = appStore.getState();
  const card = state.nodes.get(nodeId);
  if (card?.status !== "done") return;
  // An empty answer falls back to the user's own message for the preview.
  const notes = { canvasId: card.canvasId, body: noticePreview(card.assistantMessage || card.userMessage) };
  try {
    await saveSettings({ conversationReadReceipts: readReceiptEntry(receiptsOf(state), nodeId, false, notes) });
  } catch {
    if (session.ended) return;
    setBanner(pickText("未读状态保存失败，请重试。", "Could not mark the card unread. Please retry."));
  }
};

export const wasRead = (state: AppState, nodeId: string): boolean => isReadReceipt(ownField(receiptsOf(state), nodeId));

/**
 * Until the settings have come there are no receipts, and an empty record stands in for them.
 */
const receiptsOf = ({ settings }: AppState): ReadReceipts => settings?.conversationReadReceipts ?? {};
