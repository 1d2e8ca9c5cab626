import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { isNoticeRead } from "#engine/notices/notice-rules.ts";
import { timeOf } from "#engine/store/cloud/pulled-rows.ts";
import { type MergedSettingKey, settingMergers } from "#engine/store/cloud/setting-mergers.ts";
import { findCard } from "#engine/store/repository/card-positions.ts";
import type { Row } from "../http/backend-client.ts";
import { rowsOf } from "./backend-results.ts";
import type { SettingsRowCache } from "./sync-revisions.ts";
import { requireCurrent, type SyncSession } from "./sync-session.ts";
import { pushRowIfNewer } from "./transfer/push-rows.ts";

const receiptKeys = ["conversationReadReceipts", "conversationInbox"] as const satisfies readonly MergedSettingKey[];

/** Exchanges what was read, here and on other devices, without a whole sync. */
export const refreshReadReceipts = async (
  session: SyncSession,
  cloudRows: SettingsRowCache,
  onDataChanged: () => void,
): Promise<void> => {
  const { client, repo, userId } = session;
  const rows = await cloudRows.read(client, userId, receiptKeys);
  for (const key of receiptKeys) {
    if (!(await session.isCurrent())) return;
    const remote = rows.find((row) => row.key === key);
    if (remote && (await repo.mergeReadReceiptRow(userId, remote, key))) onDataChanged();
    await pushReceipts(session, key, remote);
  }
};

const pushReceipts = async (session: SyncSession, key: MergedSettingKey, remote: Row | undefined): Promise<void> => {
  const { client, repo, userId } = session;
  // Before the row: what changes between the two must stay queued.
  const queued = await repo.read(({ outbox }) =>
    outbox.filter(({ entity, id }) => entity === "settings" && id === key),
  );
  const row = await repo.getReadReceiptRow(userId, key);
  if (!row || !settingMergers[key](row.value, remote?.value, row.updated_at, timeOf(remote?.updated_at)).upload) return;
  const isInCloud = await pushRowIfNewer(client, "settings", row, false, () => requireCurrent(session));
  // Left in the queue, it would meet itself in the cloud and pass for a conflict.
  if (isInCloud) await repo.clearPushedRows(queued);
};

/** Takes in what was read elsewhere. True when notices of this account may be shown now. */
export const verifyNotificationReadState = async (
  session: SyncSession,
  onDataChanged: () => void,
): Promise<boolean> => {
  const { client, repo, userId } = session;
  const query = client.from("settings").select("*").eq("key", "conversationReadReceipts").eq("user_id", userId);
  const [row] = rowsOf(await query.limit(1));
  if (!(await session.isCurrent())) return false;
  if (row && (await repo.mergeReadReceiptRow(userId, row))) onDataChanged();
  return session.isCurrent();
};

/** Hands over the notices that are still news, and drops the others. What sync is called off for, stays. */
export const deliverPendingCompletions = async (
  session: SyncSession,
  pending: Map<string, ConversationNotice>,
  deliver: (notice: ConversationNotice) => void,
  onDataChanged: () => void,
): Promise<void> => {
  if (pending.size === 0 || !(await verifyNotificationReadState(session, onDataChanged))) return;
  for (const [id, notice] of pending) {
    const isNews = await session.repo.read(
      ({ nodes, settings }) =>
        findCard(nodes, notice.nodeId)?.status === notice.kind &&
        !isNoticeRead(notice, settings.conversationReadReceipts),
    );
    if (!(await session.isCurrent())) return;
    pending.delete(id);
    if (isNews) deliver(notice);
  }
};
