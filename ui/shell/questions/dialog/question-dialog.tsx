/*
 * Shows one set of questions in a dialog that is not modal and lets the user answer, skip or look
 * up the conversation behind it. Draft, running task, error and the details switch live in the
 * question store under the request's id, not in the component; fields and buttons change that
 * entry, and the dialog renders again from it. A single clock reading per render decides the
 * wording, the countdown and whether answers are still taken. Submitting and skipping hand over
 * just the request. Small hooks at the end guard against stray presses, keep the time and take
 * dropped files.
 */
import { type DragEvent, type MouseEvent, useEffect, useId, useReducer, useRef, useState } from "react";
import { useStore } from "zustand";
import { useLanguage } from "#engine/language/use-language.ts";
import { AttachmentList } from "#ui/composer/parts/attachments/attachment-list.tsx";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { pressAgainMs } from "#ui/shared/gestures/use-meant-press.ts";
import type { UserInputRequest } from "#ui/store/app-state.ts";
import { QuestionConversationDialog } from "../conversation/question-conversation-dialog.tsx";
import { useCoveredFocus } from "../placement/use-covered-focus.ts";
import { useDialogHandle } from "../placement/use-dialog-handle.ts";
import { isComplete } from "../state/answer-draft.ts";
import { addDroppedFiles } from "../state/question-attachments.ts";
import {
  changeDraft,
  changeQuestionEntry,
  questionStore,
  turnToQuestion,
  unfoldQuestion,
  useQuestionEntry,
} from "../state/question-store.ts";
import { isOpen, isQueued, lastDeadline, secondsLeft, stateText, timingText } from "../state/question-timing.ts";
import { skipQuestions, submitAnswers } from "../state/submit-answers.ts";
import { GuidedTip } from "./guided-tip.tsx";
import { QuestionField } from "./question-field.tsx";
import { QuestionHead } from "./question-head.tsx";
import "./question-dialog.css";

/**
 * The same dialog may be given another request while it stays mounted, so whatever belongs to one
 * set has to be keyed by request.id.
 */
interface QuestionDialogProps {
  readonly request: UserInputRequest;
  /** The guide runs, and waits for this. */
  readonly guided: boolean;
}

/**
 * One set of questions, floating over the workspace, which stays in use. Escape and Back are not for this dialog: they
 * would skip the questions, and that cannot be undone.
 */
export const QuestionDialog = ({ request, guided }: QuestionDialogProps) => {
  const { t } = useLanguage();
  const titleId = useId();
  // The element is shown by its open attribute and not by showModal, so the browser does not make
  // the rest of the page inert. Both placement hooks work on it through this ref.
  const dialog = useRef<HTMLDialogElement>(null);
  const handle = useDialogHandle(dialog, request.id);
  useCoveredFocus(dialog);
  const { draft, task, error, detailsOpen } = useQuestionEntry(request.id);
  // All texts and conditions below use this one value, so the countdown, the state and the buttons
  // cannot disagree within a render.
  const now = useClock(lastDeadline(request));
  const open = isOpen(request, now);
  // The store holds one collapsed id, not a flag for each set, so at most one set is folded at a
  // time.
  const collapsed = useStore(questionStore, ({ collapsedId }) => collapsedId === request.id);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever comes back from other questions finds these unfolded
  useEffect(() => unfoldQuestion, [request.id]);

  // Also passed to the guide's tip, which quotes the button and must name it by the words it
  // carries at that moment.
  const submitLabel = isQueued(request, now)
    ? t("提交到后续队列", "Queue answers")
    : t("回答并继续", "Answer and continue");
  // Covers the short while after a change of questions as well as attaching and submitting.
  // Skipping is blocked by this alone; submitting also needs a complete draft.
  const isBusy = useHasJustCome(request.id) || task !== null;
  const skipDisabled = useKeptDisabled(isBusy);
  const submitDisabled = useKeptDisabled(isBusy || !isComplete(request.questions, draft));
  // Kept in the request's entry, so that whether the conversation is open belongs to this set and
  // not to whichever is on view.
  const showDetails = (shown: boolean): void => changeQuestionEntry(request.id, { detailsOpen: shown });
  // The second half of a double press would fall on the next set of questions.
  const skip = ({ detail }: MouseEvent): void => void (detail <= 1 && skipQuestions(request));

  return (
    <dialog
      ref={dialog}
      open
      tabIndex={-1}
      className="question-dialog"
      aria-labelledby={titleId}
      data-guided={guided || undefined}
      onFocus={() => turnToQuestion(request.id)}
    >
      <form
        onSubmit={(event) => {
          // Without this the browser would send the form itself and load the page anew.
          event.preventDefault();
          void submitAnswers(request);
        }}
        {...fileDropHandlers(open && !task, (files) => addDroppedFiles(request, files))}
      >
        <QuestionHead
          handle={handle}
          request={request}
          titleId={titleId}
          state={t(...stateText(request, now))}
          secondsLeft={secondsLeft(request, now)}
          collapsed={collapsed}
          onToggle={() => questionStore.setState({ collapsedId: collapsed ? null : request.id })}
          onShowDetails={() => showDetails(true)}
        />
        <div className="question-body" hidden={collapsed}>
          <div>
            {guided && <GuidedTip open={open} submitLabel={submitLabel} />}
            <p className="question-time">{t(...timingText(request, now))}</p>
            {request.questions.map((question, index) => (
              <QuestionField key={question.id} request={request} question={question} number={index + 1} open={open} />
            ))}
            <AttachmentList
              attachments={draft.attachments}
              disabled={task !== null}
              removeTitle={t("移除", "Remove")}
              onRemove={(removed) =>
                changeDraft(request.id, { attachments: draft.attachments.filter((file) => file !== removed) })
              }
            />
          </div>
        </div>
        {error && !collapsed && (
          <p className="question-error" role="alert">
            {error}
          </p>
        )}
        <footer hidden={collapsed}>
          <button type="button" className="button" {...skipDisabled} onClick={skip}>
            {open ? t("跳过并关闭", "Skip and close") : t("关闭", "Close")}
          </button>
          {open && (
            <button type="submit" className="button button-accent" {...submitDisabled}>
              {task === "submitting" ? t("提交中…", "Submitting…") : submitLabel}
            </button>
          )}
        </footer>
      </form>
      {detailsOpen && <QuestionConversationDialog request={request} onClose={() => showDetails(false)} />}
    </dialog>
  );
};

/** Whether these questions have taken the place of others so lately that a press may still be meant for those. */
const useHasJustCome = (requestId: string): boolean => {
  // Starts out as the first request, so a dialog that has just been mounted can be used at once;
  // the delay is for replacements. When B takes the place of A, this is still A, and the result is
  // true until the timer sets it to B.
  const [settledId, setSettledId] = useState(requestId);
  useEffect(() => {
    const timer = setTimeout(() => setSettledId(requestId), pressAgainMs);
    // If C comes before B has settled, B's timer is dropped and the wait begins again for C.
    return () => clearTimeout(timer);
  }, [requestId]);
  return settledId !== requestId;
};

/** The time. Until the given one has passed, it renders every second. */
const useClock = (until: number): number => {
  // The count is never read; raising it is a way to ask for a render.
  const [, tick] = useReducer((count: number) => count + 1, 0);
  const now = Date.now();
  // The effect depends on this boolean and not on the time, so the interval is not set up anew
  // every second. With 2.5 seconds left, the ticks after one and two seconds keep it true, and the
  // third finds the time passed and ends the interval. A later deadline starts it again.
  const isTicking = now < until;
  useEffect(() => {
    if (!isTicking) return undefined;
    const timer = setInterval(tick, 1_000);
    return () => clearInterval(timer);
  }, [isTicking]);
  return now;
};

/** Files that are dropped here are meant for the answer, also when it takes none. */
const fileDropHandlers = (accepts: boolean, onFiles: (files: readonly File[]) => unknown) => ({
  onDragOver: (event: DragEvent): void => {
    // The files themselves cannot be read during a drag, only the kinds of data. Dragged text is
    // left to the browser, so it can still be dropped into a field.
    if (!event.dataTransfer.types.includes("Files")) return;
    // A drop is possible only where the default of dragover is prevented.
    event.preventDefault();
    // Keeps handlers further out from taking the same files for themselves.
    event.stopPropagation();
    event.dataTransfer.dropEffect = accepts ? "copy" : "none";
  },
  onDrop: (event: DragEvent): void => {
    const files = [...event.dataTransfer.files];
    // Nothing but text was dropped, which the field under the pointer may take in the usual way.
    if (files.length === 0) return;
    // Done before looking at accepts: by default the browser may open a dropped file and leave the
    // page, also when no answer is taken.
    event.preventDefault();
    event.stopPropagation();
    if (accepts) onFiles(files);
  },
});
