import { mergeReadReceiptMaps } from "#engine/notices/read-receipts.ts";
import { computeUnread } from "#engine/notices/unread-cards.ts";
import type { Settings } from "#engine/store/records/settings.ts";
import { appStore } from "../app-store.ts";
import { storeSession } from "../store-session.ts";
import { shareStructure } from "../structural-sharing.ts";

export const refreshSettings = (): Promise<void> => takeSettings(api.settings.get());

/** Fails with the engine's error. */
export const saveSettings = (patch: Partial<Settings>): Promise<void> => takeSettings(api.settings.set(patch));

/** The read receipts are among the settings, so what is unread changes with them. */
const takeSettings = async (asked: Promise<Settings>): Promise<void> => {
  const session = storeSession();
  const isNewest = session.settingsRequests.begin();
  const answer = await asked;
  if (session.ended) return;
  appStore.setState(({ settings: held, nodes, currentCanvasId, unreadNodeCanvasIds: unread }) => {
    // Merged, or a card that was read a moment ago would be unread again until its receipt is saved.
    const receipts = mergeReadReceiptMaps(answer.conversationReadReceipts, held?.conversationReadReceipts);
    const newest = isNewest() || !held ? answer : held;
    return {
      settings: shareStructure(held, { ...newest, conversationReadReceipts: receipts }),
      unreadNodeCanvasIds: computeUnread(nodes.values(), currentCanvasId, receipts, unread),
    };
  });
};
