import { ownField } from "#engine/shared/plain-data.ts";
import type { ConversationMode, ConversationNotice, OriginPlatform } from "./conversation-notice.ts";
import { isReadReceipt, type ReadReceipts } from "./read-receipts.ts";

/** The settings that govern notices of turns which ran on a computer. */
export interface DesktopNoticeSettings {
  readonly desktopConversationNotificationsEnabled?: boolean | null;
  readonly desktopChatNotificationsEnabled?: boolean | null;
  readonly desktopCodexNotificationsEnabled?: boolean | null;
}

/** Each kind's own setting, and the older common one where that is not set. */
export const desktopNotificationSettings = (settings: DesktopNoticeSettings) => {
  const otherwise = settings.desktopConversationNotificationsEnabled !== false;
  return {
    desktopChatNotificationsEnabled: settings.desktopChatNotificationsEnabled ?? otherwise,
    desktopCodexNotificationsEnabled: settings.desktopCodexNotificationsEnabled ?? otherwise,
  };
};

/** Turns that the phone started always give notice. */
export const noticeAllowed = (
  settings: DesktopNoticeSettings,
  origin: OriginPlatform | undefined,
  mode: ConversationMode = "chat",
): boolean => {
  if (origin === "mobile") return true;
  const { desktopChatNotificationsEnabled, desktopCodexNotificationsEnabled } = desktopNotificationSettings(settings);
  return mode === "codex" ? desktopCodexNotificationsEnabled : desktopChatNotificationsEnabled;
};

/** The notice tells that a turn came to its end, by itself or by a failure. */
export const isTurnEnd = ({ kind }: Pick<ConversationNotice, "kind">): boolean => kind === "done" || kind === "error";

/** The end of a turn is no news once its card was read. A question stays one until it is answered. */
export const isNoticeRead = (notice: Pick<ConversationNotice, "kind" | "nodeId">, receipts: ReadReceipts): boolean =>
  isTurnEnd(notice) && isReadReceipt(ownField(receipts, notice.nodeId));

/** No toast for what the user is looking at: the question of the open canvas, the card in the open detail panel. */
export const shouldToastNotice = (
  notice: Pick<ConversationNotice, "kind" | "nodeId" | "canvasId" | "showToast">,
  currentCanvasId: string | null,
  selectedNodeId: string | null,
  detailVisible: boolean,
  pageVisible: boolean,
): boolean => {
  if (notice.showToast === false) return false;
  const onOpenCanvas = notice.canvasId === currentCanvasId;
  if (notice.kind === "input") return !onOpenCanvas;
  return !(detailVisible && pageVisible && onOpenCanvas && notice.nodeId === selectedNodeId);
};

const toastDurationMs = 10_000;

/** A question stays until it is dealt with. */
export const isToastCurrent = (
  toast: Pick<ConversationNotice, "kind"> & { readonly shownAt: number },
  now: number,
): boolean => toast.kind === "input" || now - toast.shownAt < toastDurationMs;
