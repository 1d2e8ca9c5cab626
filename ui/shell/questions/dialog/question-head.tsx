/*
 * Draws the top of the question dialog: a strip for dragging with title and countdown, and below
 * it a bar with the switcher, the details button and the fold button. It keeps no state of its
 * own; time, folding and placement come in as props, and presses go back through the callbacks.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import type { UserInputRequest } from "#ui/store/app-state.ts";
import type { DialogHandle } from "../placement/use-dialog-handle.ts";
import { askerNames } from "../state/question-timing.ts";
import { QuestionSwitcher } from "./question-switcher.tsx";

interface QuestionHeadProps {
  /**
   * Spread last onto the drag button, so a prop of the same name in it would replace one written
   * there. The button suppresses the context menu, which a long press on a touch screen would
   * otherwise bring up in the middle of a drag.
   */
  readonly handle: DialogHandle;
  readonly request: UserInputRequest;
  /** Of the element that names the dialog. */
  readonly titleId: string;
  /** Whether an answer is waited for, in words. */
  readonly state: string;
  /** How long it still is; null without an end. */
  readonly secondsLeft: number | null;
  /**
   * Handed to assistive technology the other way round, as aria-expanded.
   */
  readonly collapsed: boolean;
  readonly onToggle: () => void;
  readonly onShowDetails: () => void;
}

/** The handle by which the dialog is moved, and what there is besides the questions. */
export const QuestionHead = (props: QuestionHeadProps) => {
  const { handle, request, titleId, state, secondsLeft, collapsed, onToggle, onShowDetails } = props;
  const { t } = useLanguage();
  const details = t("详情", "Details");
  // Tooltip and second half of the accessible name, which begins with the visible word so that
  // voice control finds the button by it.
  const detailsHint = t("查看提问卡片的对话详情", "View the conversation for this question");
  // The countdown stands outside the element with titleId, so the seconds are not part of the
  // dialog's name. At 0 it is still shown; just null hides it.
  return (
    <>
      <div className="question-handle">
        <b id={titleId}>
          {askerNames[request.mode]} · {state}
        </b>
        {secondsLeft !== null && (
          <span className="question-countdown">{t(`${secondsLeft} 秒`, `${secondsLeft}s`)}</span>
        )}
        <small>{t("拖动此处移动 · 手机长按拖动", "Drag here to move · Touch and hold on mobile")}</small>
        <button
          type="button"
          aria-label={t("拖动问题窗口，也可用方向键移动", "Drag question window, or use arrow keys to move")}
          onContextMenu={(event) => event.preventDefault()}
          {...handle}
        />
      </div>
      <div className="question-bar">
        <QuestionSwitcher shownId={request.id} />
        <button
          type="button"
          className="button"
          title={detailsHint}
          aria-label={`${details}: ${detailsHint}`}
          onClick={onShowDetails}
        >
          {details}
        </button>
        <button type="button" className="button" aria-expanded={!collapsed} onClick={onToggle}>
          {collapsed ? t("展开", "Expand") : t("收起", "Collapse")}
        </button>
      </div>
    </>
  );
};
