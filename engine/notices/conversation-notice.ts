import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { type PlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";
import { noticePreview } from "./notice-preview.ts";
import type { QuestionActivity } from "./question-activity.ts";

/** Tells the user that a card's turn ended, or that its agent waits for an answer. */
export interface ConversationNotice {
  /** "terminal:" and the card id for an ended turn; for "input" the id of the question set. */
  readonly id: string;
  readonly nodeId: string;
  readonly canvasId: string;
  readonly kind: NoticeKind;
  /** A preview of the answer, the question or the error. */
  readonly body?: string;
  readonly promptPreview?: string;
  readonly questionPreview?: string;
  readonly questionActivity?: QuestionActivity;
  /** Which of the settings for turns on computers governs it; absent counts as "chat". */
  readonly conversationMode?: ConversationMode;
  /** Where the turn was started; absent counts as "desktop". */
  readonly originPlatform?: OriginPlatform;
  /** Only false matters: never a toast, or silent. */
  readonly showToast?: boolean;
  readonly playSound?: boolean;
}

export type NoticeKind = (typeof noticeKinds)[number];
export const noticeKinds = ["done", "error", "input", "approval", "cancelled"] as const;

export type ConversationMode = "chat" | "codex";
export type OriginPlatform = "desktop" | "mobile";

const texts = {
  done: ["新回复", "New reply"],
  cancelled: ["已停止", "Stopped"],
  error: ["对话执行失败，请查看详情", "Conversation failed. Check the app for details."],
  input: ["需要你回答补充问题", "Your answer is needed"],
  approval: ["需要你确认操作权限", "Your approval is needed"],
} as const satisfies Record<NoticeKind, readonly [chinese: string, english: string]>;

export const noticeText = (kind: NoticeKind, english: boolean): string => texts[kind][english ? 1 : 0];

export const defaultReplyBody = (english: boolean): string => (english ? "Your reply is ready" : "回答已完成");

/** Bodies that say no more than that there is an answer. */
const genericReplyBodies: ReadonlySet<string> = new Set([
  "Your reply is ready",
  "Reply completed",
  "回答已完成",
  "New reply",
  "新回复",
]);

/** The last of the bodies that says something about the answer, else the last that says anything. */
export const pickNoticeBody = (...bodies: readonly unknown[]): string | undefined => {
  const previews = bodies.map((body) => (typeof body === "string" ? noticePreview(body) : "")).filter(Boolean);
  return previews.findLast((preview) => !genericReplyBodies.has(preview)) ?? previews.at(-1);
};

export const conversationModeOf = (providerId: string | null | undefined): ConversationMode =>
  providerId === codexAgentProviderId ? "codex" : "chat";

/** Reads a card's usage record, or its JSON text. */
export const originPlatformOf = (usage: unknown): OriginPlatform =>
  usageMarks(usage)._mos_origin_platform === "mobile" ? "mobile" : "desktop";

/** True for a card of an imported agent session: such a card raises no notice. `usage` may be a record or its JSON text. */
export const isHistoryImport = (
  usage: unknown,
  providerId: string | null | undefined,
  localStreaming: boolean,
): boolean => {
  const marks = usageMarks(usage);
  if (marks._mos_history_import === true) return true;
  // Earlier imports left no mark. They are known by what a turn that really ran would have left.
  const ran =
    marks._mos_live_turn === true ||
    marks._mos_origin_platform === "mobile" ||
    ["_mos", "inputTokens", "outputTokens", "totalTokens"].some((key) => Object.hasOwn(marks, key));
  return providerId === codexAgentProviderId && !localStreaming && !ran;
};

const usageMarks = (usage: unknown): PlainObject => plainObjectFrom(usage) ?? {};
