import { noticePreview } from "#engine/notices/notice-preview.ts";
import type { PushedNotice } from "../notifications/pushed-notice.ts";
import type { WorkspaceServices } from "../services/workspace-services.ts";

type IntakeServices = Pick<WorkspaceServices, "account" | "repo" | "sync" | "noticeQueue">;

/**
 * Takes in a notice that the backend sent while the app is open. The card of an agent at work may only come later: its
 * question is told all the same, and on an account that is not on screen nobody else tells of it.
 */
export const receivePushedNotice = async (
  { account, repo, sync, noticeQueue }: IntakeServices,
  { notice, userId }: PushedNotice,
): Promise<void> => {
  const isOwn = async (): Promise<boolean> => userId !== null && (await account.userId()) === userId;
  if (!(await isOwn())) return;
  await sync.syncNow(true);
  const [card, deletedIds] = await Promise.all([repo.getNode(notice.nodeId), repo.getDeletedNodeIds()]);
  if (deletedIds.includes(notice.nodeId) || !(await isOwn())) return;
  // What was pushed may be the beginning of the answer, or nothing of it.
  const isAnswered = notice.kind === "done" && card?.status === "done" && card.canvasId === notice.canvasId;
  const answer = isAnswered ? noticePreview(card.assistantMessage) : "";
  await noticeQueue.receive([answer ? { ...notice, body: answer } : notice]);
};
