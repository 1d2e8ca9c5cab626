import { type ConversationNotice, noticeText } from "#engine/notices/conversation-notice.ts";
import { mergeQuestionActivity } from "#engine/notices/question-activity.ts";
import type { NotificationChannel, SystemNotification } from "#engine/platform/notification-drivers.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";

export interface NotificationOptions {
  readonly id: number;
  /** The account that the notice belongs to. */
  readonly userId: string | undefined;
  readonly english: boolean;
  readonly audible: boolean;
  /** The user does not see the app, which may be in the foreground all the same: under the browser, or under a call. */
  readonly isUnseen: boolean;
  /** Replaces an earlier notification without alerting anew. */
  readonly isUpdate?: boolean;
}

export const systemNotification = (
  notice: ConversationNotice,
  { id, userId, english, audible, isUnseen, isUpdate }: NotificationOptions,
): SystemNotification => {
  const text = noticeText(notice.kind, english);
  const sound = notice.kind === "approval" ? "input" : notice.kind;
  return {
    id,
    title: `Mossferry · ${text}`,
    body: notice.body || text,
    extra: { conversationNotice: notice, ...(userId && { userId }) },
    ...(audible ? { channelId: soundChannelId(sound), sound: soundFile(sound) } : { channelId: quietChannelId }),
    silent: true,
    ...(isUnseen && { foreground: true }),
    ...(isUpdate && { interruptionLevel: "passive" }),
    autoCancel: true,
    isExactNotification: false,
  };
};

const quietChannelId = "conversations-quiet";
const soundChannelId = (sound: string): string => `conversations-${sound}-v2`;
/** Belongs to the native app. */
const soundFile = (sound: string): string => `mos_${sound}.wav`;

/** On Android a notification sounds as its channel says, and one without a known channel is dropped. */
export const notificationChannels: readonly NotificationChannel[] = [
  ...["done", "error", "input"].map((sound) => ({
    id: soundChannelId(sound),
    name: `Mossferry (${sound})`,
    importance: 4 as const,
    vibration: true,
    sound: soundFile(sound),
  })),
  { id: quietChannelId, name: "Mossferry (silent)", importance: 2, vibration: false },
];

/** Ids that grow from the given one on and stay within the 32 bits that phones allow. */
export const notificationIds = (start: number): (() => number) => {
  const limit = 2_000_000_000;
  let last = start % limit;
  return () => {
    last = (last + 1) % limit;
    return last;
  };
};

/** What a tapped notification leads to. */
export interface NotificationTarget {
  readonly notice: ConversationNotice;
  readonly userId: string | undefined;
}

/** Reads the `extra` of a notification that may have been raised by another version of the app. */
export const notificationTarget = (extra: unknown): NotificationTarget | null => {
  if (!isPlainObject(extra) || !isPlainObject(extra.conversationNotice)) return null;
  const { id, nodeId, canvasId, body, promptPreview, questionPreview, ...more } = extra.conversationNotice;
  const kind = (["done", "error", "input", "approval"] as const).find((known) => known === more.kind);
  if (typeof id !== "string" || typeof nodeId !== "string" || typeof canvasId !== "string" || !kind) return null;
  const questionActivity = mergeQuestionActivity(more.questionActivity);
  const notice = {
    id,
    nodeId,
    canvasId,
    kind,
    ...(typeof body === "string" && { body }),
    ...(typeof promptPreview === "string" && { promptPreview }),
    ...(typeof questionPreview === "string" && { questionPreview }),
    ...(questionActivity && { questionActivity }),
    showToast: false,
  };
  return { notice, userId: typeof extra.userId === "string" ? extra.userId : undefined };
};
