import { noticePreview } from "#engine/notices/notice-preview.ts";
import type { PushedNotice } from "../notifications/pushed-notice.ts";
import type { WorkspaceServices } from "../services/workspace-services.ts";

type IntakeServices = Pick<WorkspaceServices, "account" | "repo" | "sync" | "noticeQueue">;

/** Takes in a notice that the backend sent while the app is open, once its card is here. A card that stays away is gone. */
export const receivePushedNotice = async (
  { account, repo, sync, noticeQueue }: IntakeServices,
  { notice, userId }: PushedNotice,
): Promise<void> => {
  const isOwn = async (): Promise<boolean> => userId !== null && (await account.userId()) === userId;
  if (!(await isOwn())) return;
  await sync.syncNow(true);
  const card = await repo.getNode(notice.nodeId);
  if (card?.canvasId !== notice.canvasId || !(await isOwn())) return;
  // What was pushed may be the beginning of the answer, or nothing of it.
  const answer = notice.kind === "done" && card.status === "done" ? noticePreview(card.assistantMessage) : "";
  await noticeQueue.receive([answer ? { ...notice, body: answer } : notice]);
};
