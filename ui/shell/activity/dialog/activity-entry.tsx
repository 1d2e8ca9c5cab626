import { memo } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { noticeText } from "#engine/notices/conversation-notice.ts";
import { noticePreviewLength } from "#engine/notices/notice-preview.ts";
import type { QuestionActivity, QuestionStatus } from "#engine/notices/question-activity.ts";
import { isSameData } from "#engine/shared/plain-data.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { formatRelativeTime } from "#ui/shared/text-formats.ts";
import { toggleCardFlag, toggleNoticeRead } from "../inbox/notice-actions.ts";
import type { NoticeTarget } from "../inbox/open-notice.ts";
import type { ActivityItem } from "./activity-list.ts";
import { ActivityRow } from "./activity-row.tsx";

interface ActivityEntryProps {
  readonly item: ActivityItem;
  /** In the list of all canvases. */
  readonly showsCanvas: boolean;
  readonly opening: boolean;
  /** Something is being saved or opened. */
  readonly busy: boolean;
  readonly onOpen: (notice: NoticeTarget) => void;
}

/** One row of the list: its card's canvas, question and answer. A press opens the card. */
export const ActivityEntry = memo(({ item, showsCanvas, opening, busy, onOpen }: ActivityEntryProps) => {
  const { t, language } = useLanguage();
  const { kind, read = false, running = false, flagged, question, body, questionPreview, questionActivity } = item;
  const answer = questionPreview ?? body;
  const kindText = kind === "input" ? t("问题", "Question") : noticeText(kind, language === "en");
  return (
    <ActivityRow
      read={read}
      flagged={flagged}
      running={running}
      disabled={busy || kind === "cancelled"}
      onToggle={() => toggleNoticeRead(item)}
      onToggleFlag={() => toggleCardFlag(item)}
    >
      <span className="read-dot" data-unread={!read}>
        {!running && <span className="visually-hidden">{read ? t("已读", "Read") : t("未读", "Unread")}</span>}
      </span>
      <button type="button" disabled={busy} onClick={() => onOpen(item)}>
        <span className="row-kind" data-tone={running ? "sky" : tones[kind]}>
          <span>{running ? t("正在执行", "Running") : kindText}</span>
          <time>{formatRelativeTime(item.receivedAt)}</time>
        </span>
        {showsCanvas && <span className="row-canvas one-line">{item.canvasTitle ?? t("对话", "Conversation")}</span>}
        {question && (
          <span className="row-question">
            {t("你：", "You: ")}
            {markCut(question)}
          </span>
        )}
        {kind === "input" && <Questions activity={questionActivity} />}
        {answer && !questionActivity?.questions.length && (
          <span className="row-answer">
            {kind === "done" && t("回答：", "Answer: ")}
            {markCut(answer)}
          </span>
        )}
        {opening && <span className="row-canvas">{t("正在打开…", "Opening…")}</span>}
      </button>
      <span className="flag-slot">
        {flagged && (
          <>
            <ActionIcon kind="flag" />
            <span className="visually-hidden">{t("已标记", "Flagged")}</span>
          </>
        )}
      </span>
      {!running && kind !== "cancelled" && <RowKeys item={item} busy={busy} />}
    </ActivityRow>
  );
  // The list is made anew with every change, and most rows say the same as before.
}, isSameData);

/** The previews come without a mark where they were cut. One that ended in a blank has lost that too. */
const markCut = (preview: string): string => (preview.length >= noticePreviewLength - 1 ? `${preview}…` : preview);

/** What the swipes do, for keyboards and screen readers. Each shows while it has the focus, where the swipe would show it. */
const RowKeys = ({ item, busy }: Pick<ActivityEntryProps, "item" | "busy">) => {
  const { t } = useLanguage();
  const { read = false, flagged } = item;
  // Not disabled while the change is saved, or the focus would be lost.
  const common = { type: "button", className: "row-key", "aria-disabled": busy } as const;
  return (
    <>
      <button
        {...common}
        data-tone={read ? "violet" : "sky"}
        aria-label={read ? t("标为未读", "Mark as unread") : t("标为已读", "Mark as read")}
        onClick={() => void toggleNoticeRead(item)}
      >
        {read ? t("未读", "Unread") : t("已读", "Read")}
      </button>
      <button {...common} data-tone="red" onClick={() => void toggleCardFlag(item)}>
        {flagged ? t("取消标记", "Unflag") : t("标记", "Flag")}
      </button>
    </>
  );
};

const tones = { done: "sky", error: "red", cancelled: "neutral", input: "amber", approval: "amber" } as const;

const Questions = ({ activity }: { readonly activity: QuestionActivity | undefined }) => {
  const { t } = useLanguage();
  const status = activity?.status ?? "pending";
  return (
    <>
      <span className="chip" data-tone={status === "answered" ? "green" : status === "pending" ? "amber" : "neutral"}>
        {t(...statusTexts[status])}
      </span>
      {activity?.questions.map(({ question, answer }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a question has nothing but its place
        <span key={index} className="row-answer is-whole">
          {question}
          {answer && `\n${t("回答：", "Answer: ")}${answer}`}
        </span>
      ))}
    </>
  );
};

const statusTexts: Readonly<Record<QuestionStatus, readonly [chinese: string, english: string]>> = {
  pending: ["未回答 · 等待中", "Unanswered · Waiting"],
  unanswered: ["未回答", "Unanswered"],
  ended: ["未回答 · 已结束", "Unanswered · Ended"],
  skipped: ["已跳过", "Skipped"],
  answered: ["已回答", "Answered"],
};
