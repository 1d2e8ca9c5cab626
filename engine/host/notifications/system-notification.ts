import {
  type ConversationNotice,
  type NoticeKind,
  noticeKinds,
  noticeText,
} from "#engine/notices/conversation-notice.ts";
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
  const { sound } = notificationKinds[notice.kind];
  return {
    id,
    title: `Mossferry · ${text}`,
    body: notice.body || text,
    extra: { conversationNotice: notice, ...(userId && { userId }) },
    ...(audible && sound
      ? { channelId: soundChannelId(sound), sound: soundFile(sound) }
      : { channelId: quietChannelId }),
    silent: true,
    ...(isUnseen && { foreground: true }),
    ...(isUpdate && { interruptionLevel: "passive" }),
    autoCancel: true,
    isExactNotification: false,
  };
};

/** They belong to the native app. */
const sounds = ["done", "error", "input"] as const;

interface NotificationKind {
  /** Null for notices that only the app itself shows. */
  readonly sound: (typeof sounds)[number] | null;
  /** The backend pushes such notices to phones. */
  readonly isPushed: boolean;
}

export const notificationKinds: Readonly<Record<NoticeKind, NotificationKind>> = {
  done: { sound: "done", isPushed: true },
  error: { sound: "error", isPushed: true },
  input: { sound: "input", isPushed: true },
  approval: { sound: "input", isPushed: false },
  cancelled: { sound: null, isPushed: false },
};

const quietChannelId = "conversations-quiet";
const soundChannelId = (sound: string): string => `conversations-${sound}-v2`;
const soundFile = (sound: string): string => `mos_${sound}.wav`;

/** On Android a notification sounds as its channel says, and one without a known channel is dropped. */
export const notificationChannels: readonly NotificationChannel[] = [
  ...sounds.map((sound) => ({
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
  const kind = noticeKinds.find((known) => known === more.kind && notificationKinds[known].sound);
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
