import { whileAwake } from "#engine/chat/turns/background-lease.ts";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { noticePreview } from "#engine/notices/notice-preview.ts";
import { noticeAllowed } from "#engine/notices/notice-rules.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import type { NodeView } from "#engine/store/records/record-views.ts";
import type { WorkspaceServices } from "../services/workspace-services.ts";

type NoticeServices = Pick<WorkspaceServices, "repo" | "notifications">;

/** Tells the user of every turn that ends on this phone, unless they stopped it themselves. */
export const announceTurns = ({
  platform,
  events,
  repo,
  notifications,
}: NoticeServices & Pick<WorkspaceServices, "platform" | "events">): void => {
  /** The turn's own lease ends with its event, and an app that is put to sleep then would never tell. */
  const announce = (action: string, send: () => Promise<void>): Promise<void> =>
    whileAwake(platform, () => attemptAction(action, send));

  events.on("nodeDone", ({ nodeId, assistantMessage }) => {
    void announce("发送完成通知", async () => {
      const card = await repo.getNode(nodeId);
      if (card?.status !== "done" || !card.assistantMessage.trim()) return;
      await notifications.receive({ ...noticeOf(card), kind: "done", body: noticePreview(assistantMessage) });
    });
  });
  events.on("nodeError", ({ nodeId, cancelled }) => {
    if (cancelled) return;
    void announce("发送错误通知", async () => {
      const card = await repo.getNode(nodeId);
      if (card) await notifications.receive({ ...noticeOf(card), kind: "error" });
    });
  });
};

const noticeOf = ({ id, canvasId }: NodeView) => ({ id: `terminal:${id}`, nodeId: id, canvasId });

/** Tells the user of a turn that ended on another device, as far as they want to know of it. */
export const announceRemoteTurn = async (
  { repo, notifications }: NoticeServices,
  notice: ConversationNotice,
): Promise<void> => {
  const { originPlatform, conversationMode } = notice;
  if (noticeAllowed(await repo.getSettings(), originPlatform, conversationMode)) await notifications.receive(notice);
};
