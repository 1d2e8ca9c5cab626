import { type ConversationNotice, noticeKinds } from "#engine/notices/conversation-notice.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { notificationKinds } from "./system-notification.ts";

export interface PushedNotice {
  readonly notice: ConversationNotice;
  /** The account that it belongs to; a phone gets those of all its accounts. */
  readonly userId: string | null;
}

/** Reads what came with a push; null when that is no notice. */
export const pushDataToNotice = (data: unknown): PushedNotice | null => {
  if (!isPlainObject(data)) return null;
  const { nodeId, canvasId, requestId, body, userId } = data;
  const kind = noticeKinds.find((known) => known === data.kind && notificationKinds[known].isPushed);
  const id = kind === "input" ? requestId : `terminal:${nodeId}`;
  if (!kind || !isText(nodeId) || !isText(canvasId) || !isText(id)) return null;
  const notice: ConversationNotice = {
    id,
    nodeId,
    canvasId,
    kind,
    conversationMode: data.conversationMode === "codex" ? "codex" : "chat",
    originPlatform: data.originPlatform === "mobile" ? "mobile" : "desktop",
    ...(typeof body === "string" && { body }),
  };
  return { notice, userId: isText(userId) ? userId : null };
};

const isText = (value: unknown): value is string => typeof value === "string" && value !== "";
