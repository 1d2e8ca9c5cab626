import {
  type ConversationNotice,
  conversationModeOf,
  isHistoryImport,
  originPlatformOf,
} from "#engine/notices/conversation-notice.ts";
import { noticePreview } from "#engine/notices/notice-preview.ts";
import { isNoticeRead } from "#engine/notices/notice-rules.ts";
import type { ReadReceipts } from "#engine/notices/read-receipts.ts";
import { type PulledRow, textOf, timeOf } from "#engine/store/cloud/pulled-rows.ts";
import type { Node } from "#engine/store/records/workspace-state.ts";

export type FindCard = (id: string) => Pick<Node, "canvasId" | "status" | "assistantMessage"> | undefined;

/** Builds the notices once the rows were merged. */
export type NoticeBuilder = (findCard: FindCard, receipts: ReadReceipts) => readonly ConversationNotice[];

/**
 * Finds the turns that ended on another device, among pulled cards that are not merged yet: only the cards as they are
 * here tell what is news. What ended before `since` is news only to a device that saw the turn running.
 */
export const collectCompletionNotices = (
  rows: readonly PulledRow[],
  findCard: FindCard,
  since: number,
): NoticeBuilder => {
  const completions = rows.flatMap((row) => completionOf(row, findCard, since) ?? []);
  return (findMergedCard, receipts) =>
    completions.flatMap((completion) => noticeOf(completion, findMergedCard, receipts) ?? []);
};

interface Completion {
  readonly row: PulledRow;
  /** The answer took the place of another one. */
  readonly isReplacement: boolean;
}

const completionOf = (row: PulledRow, findCard: FindCard, since: number): Completion | null => {
  if (row.status !== "done" && row.status !== "error") return null;
  const card = findCard(textOf(row.id));
  const wasRunning = card?.status === "streaming";
  if (card && !wasRunning) {
    const answer = textOf(row.assistant_message);
    const isReplacement =
      card.status === "done" && row.status === "done" && answer.trim() !== "" && answer !== card.assistantMessage;
    return isReplacement ? { row, isReplacement } : null;
  }
  if (!card && timeOf(row.updated_at) < since) return null;
  return isHistoryImport(row.usage_json, textOf(row.provider_id), wasRunning) ? null : { row, isReplacement: false };
};

const noticeOf = (
  { row, isReplacement }: Completion,
  findCard: FindCard,
  receipts: ReadReceipts,
): ConversationNotice | null => {
  const nodeId = textOf(row.id);
  const card = findCard(nodeId);
  // The merge may have kept another version, or the card may be gone.
  if (card?.status !== row.status || card?.assistantMessage !== textOf(row.assistant_message)) return null;
  if (card.status === "done" && !card.assistantMessage.trim()) return null;
  const notice: ConversationNotice = {
    id: `terminal:${nodeId}`,
    nodeId,
    canvasId: card.canvasId,
    originPlatform: originPlatformOf(row.usage_json),
    conversationMode: conversationModeOf(textOf(row.provider_id)),
    ...(isReplacement && { showToast: false, playSound: false }),
    kind: card.status === "done" ? "done" : "error",
    body: noticePreview(card.assistantMessage),
  };
  return isNoticeRead(notice, receipts) ? null : notice;
};
