/*
 * Draws the stack of notices for the account on screen: questions that wait on other canvases,
 * then toasts, then the notices of other accounts. Questions and toasts come from shared stores
 * and are filtered on each render by what is being deleted or already removed. A press hands the
 * notice to `onOpen`, while closing goes by id through `hideNotices`. During `silent` the
 * questions and toasts are really hidden, not just left undrawn, and so they stay away afterwards.
 */
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import { useShallow } from "zustand/react/shallow";
import { useLanguage } from "#engine/language/use-language.ts";
import { noticeText } from "#engine/notices/conversation-notice.ts";
import { accountColor } from "#engine/shared/account-identity.ts";
import { activityInboxStore } from "#ui/store/activity/activity-inbox-store.ts";
import type { UserInputRequest } from "#ui/store/app-state.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { usePendingDeleteFilter } from "#ui/store/cards/pending-delete-filter.ts";
import { keepControlsClear } from "../../panels/keep-controls-clear.ts";
import { hideNotices, type Toast, useActivityState } from "../inbox/activity-state.ts";
import type { NoticeTarget } from "../inbox/open-notice.ts";
import { waitingQuestions } from "../inbox/question-log.ts";
import { NoticeToast } from "./notice-toast.tsx";
import { OtherAccountNoticeList } from "./other-account-notices.tsx";

interface OnScreenNoticesProps {
  readonly onOpen: (notice: NoticeTarget) => void;
  /** The guide for newcomers runs, and needs the room. */
  readonly guided: boolean;
  /** Nothing is to be seen, nor comes back when this ends. */
  readonly silent: boolean;
}

/** What happens while the user looks elsewhere, in the corner of the screen and over every dialog. */
export const OnScreenNotices = ({ onOpen, guided, silent }: OnScreenNoticesProps) => {
  const { t, language } = useLanguage();
  const color = useActiveAccountColor();
  const questions = useQuestions();
  const toasts = useToasts();
  // While any notice is being opened, all question reminders are disabled, not only the pressed
  // one.
  const opening = useActivityState(({ openingId }) => openingId !== null);

  const stack = useRef<HTMLElement>(null);
  // Runs once after mounting, when the ref is already set. What `keepControlsClear` returns serves
  // as the cleanup of the effect.
  useLayoutEffect(() => (stack.current ? keepControlsClear(stack.current) : undefined), []);

  const clear = (): void => hideNotices([...questions, ...toasts].map(({ id }) => id));
  // Has no dependency list on purpose: it must look after every render, since something new may
  // arrive at any time during `silent`. As a layout effect it acts before the browser paints. The
  // check of the lengths ends the cycle, because once all is hidden there is nothing left to
  // clear.
  useLayoutEffect(() => {
    if (silent && questions.length + toasts.length > 0) clear();
  });
  // The section is rendered even when it is empty. The ref then has an element from the start, and
  // screen readers know the live region before its first notice arrives.
  return (
    <section
      ref={stack}
      className="notice-stack"
      aria-label={t("对话通知", "Conversation notifications")}
      aria-live="polite"
      data-guide-notifications={guided ? "" : undefined}
    >
      {questions.length + toasts.length > 0 && (
        <button
          type="button"
          className="button"
          title={t(
            "关闭屏幕上的全部通知，保留动态记录",
            "Dismiss all on-screen notifications and keep Activity entries",
          )}
          onClick={clear}
        >
          {t("清空屏幕通知", "Clear on-screen notifications")}
        </button>
      )}
      {questions.map((request) => (
        <QuestionReminder key={request.id} request={request} color={color} disabled={opening} onOpen={onOpen} />
      ))}
      {toasts.map((toast) => (
        <NoticeToast key={toast.id} color={color} onOpen={() => onOpen(toast)} onClose={() => hideNotices([toast.id])}>
          <span className="notice-body">{toast.body || noticeText(toast.kind, language === "en")}</span>
        </NoticeToast>
      ))}
      {!silent && <OtherAccountNoticeList />}
    </section>
  );
};

interface QuestionReminderProps extends Pick<OnScreenNoticesProps, "onOpen"> {
  readonly request: UserInputRequest;
  readonly color: string | null;
  readonly disabled: boolean;
}

const QuestionReminder = ({ request, color, disabled, onOpen }: QuestionReminderProps) => {
  const { t } = useLanguage();
  const { id, nodeId, canvasId } = request;
  // Selects the bare title, so the reminder renders again when that text changes and not at every
  // change to the list of canvases.
  const title = useAppStore(({ canvases }) => canvases.find((canvas) => canvas.id === canvasId)?.title);
  // An empty title falls back to the general name as well, just like a canvas that is not found.
  const canvasTitle = title || t("其他画布", "Another canvas");
  return (
    <NoticeToast
      color={color}
      disabled={disabled}
      onOpen={() => onOpen({ id, nodeId, canvasId, kind: "input" })}
      onClose={() => hideNotices([id])}
      closeLabel={t("关闭提醒", "Dismiss reminder")}
      closeTitle={t("仅隐藏提醒，问题仍可回答", "Hide reminder; the question stays available")}
    >
      <b>{t("等待你的回答", "Your answer is needed")}</b>
      <span className="one-line" title={canvasTitle}>
        {canvasTitle}
      </span>
      <u>{t("点击前往问题", "Open question")}</u>
    </NoticeToast>
  );
};

/** Those of other canvases: the open one asks by itself. */
const useQuestions = (): readonly UserInputRequest[] => {
  // `waitingQuestions` builds a new array on every call. Without the shallow comparison each
  // result would look changed, though it holds the same requests.
  const waiting = useAppStore(useShallow((state) => waitingQuestions(state, state.currentCanvasId)));
  const hidden = useActivityState(({ hiddenIds }) => hiddenIds);
  const isRemoved = useRemovedFilter();
  return waiting.filter((request) => !hidden.has(request.id) && !isRemoved(request));
};

const useToasts = (): readonly Toast[] => {
  const toasts = useActivityState((state) => state.toasts);
  const isRemoved = useRemovedFilter();
  return toasts.filter((toast) => !isRemoved(toast));
};

const useRemovedFilter = () => {
  const isBeingDeleted = usePendingDeleteFilter();
  // What was deleted also leaves the list.
  useStore(activityInboxStore, ({ items }) => items);
  // `isRemoved` is called on the store itself and does not make React render. The subscription
  // above does that, and its value is deliberately unused; without it a removed card could keep
  // its notice on screen.
  return (item: Pick<Toast, "nodeId" | "canvasId">): boolean =>
    isBeingDeleted(item) || activityInboxStore.isRemoved(item);
};

const useActiveAccountColor = (): string | null => {
  const [color, setColor] = useState<string | null>(null);
  useEffect(() => {
    // The accounts are read once, on mounting. If the answer comes after unmounting, this flag
    // keeps it from setting state; with no active account the colour stays null.
    let isMounted = true;
    api.auth.accounts().then(
      (accounts) => {
        const active = accounts.find((account) => account.active);
        if (isMounted && active) setColor(accountColor(active.userId));
      },
      // Without it the toasts are grey.
      () => undefined,
    );
    return () => {
      isMounted = false;
    };
  }, []);
  return color;
};
