/*
 * Opens a form in which the user picks what to review, and gives the caller a promise for how that
 * ended. Each opening carries the caller's words and the promise's `settle` into the dialog, whose
 * state is turned into a `ReviewTarget` at every render. Submitting hands that target to
 * `startReview`; success settles with `undefined` and closes, while a failure is shown and leaves
 * the form up. Unmounting settles with `false`, so the order of settling and closing matters.
 */
import { type FormEvent, type ReactNode, useEffect, useState } from "react";
import { translateError } from "#engine/language/translate-error.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { ReviewTarget } from "#engine/remote/commands/envelope.ts";
import { PlainSelect } from "#ui/shared/controls/icon-select.tsx";
import { Dialog } from "#ui/shared/dialog/dialog.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { leaveText } from "#ui/store/app-store.ts";
import { type CommandDialog, useOpening } from "./command-dialog.ts";

/** `false` when the dialog has closed and no review was started. */
type ReviewOutcome = false | undefined;

/**
 * What one call of `open` hands to the dialog; its fields are spread into the dialog's props.
 */
interface ReviewOpening {
  /** The user's own words, if any. */
  readonly instructions: string;
  /**
   * The promise's own resolve function. Just the first call counts, so the later call at unmount
   * does no harm.
   */
  readonly settle: (outcome: ReviewOutcome) => void;
}

/** Lets the user choose what Codex is to review. `startReview` fails with what the dialog is to show. */
export const useReviewDialog = (
  scopeKey: string,
  startReview: (target: ReviewTarget) => Promise<unknown>,
): CommandDialog<[typed?: string], Promise<ReviewOutcome>> => {
  const { content: opening, open, close } = useOpening<ReviewOpening>(scopeKey);
  return {
    // Without typed words the instructions are an empty string, which starts the dialog on
    // uncommitted changes instead of custom instructions.
    open: (instructions = "") =>
      new Promise((settle) => {
        // When `open` declines, this request puts no dialog on screen whose unmounting could
        // settle the promise, so it is settled here. Otherwise the caller would wait forever.
        if (!open({ instructions, settle })) settle(false);
      }),
    panel: opening && <ReviewDialog {...opening} startReview={startReview} onClose={close} />,
  };
};

interface ReviewDialogProps extends ReviewOpening {
  readonly startReview: (target: ReviewTarget) => Promise<unknown>;
  readonly onClose: () => void;
}

/**
 * Mounted while there is an opening. The initial state is taken from the opening's instructions at
 * mount and does not follow them afterwards.
 */
const ReviewDialog = ({ instructions, settle, startReview, onClose }: ReviewDialogProps) => {
  const { t } = useLanguage();
  // Words typed with the command can only be meant as instructions, so they preselect "custom" and
  // fill its text area.
  const [type, setType] = useState<ReviewTarget["type"]>(instructions ? "custom" : "uncommittedChanges");
  // One state serves as branch, SHA or instructions, depending on `type`.
  const [argument, setArgument] = useState(instructions);
  // Kept when the type changes, but `reviewTarget` puts it into the target for a commit only.
  const [title, setTitle] = useState("");
  const { busy, error, run } = useScopedRequest("", { oneAtATime: true });
  // What was typed with the command is still in the message field.
  const unsaved = title !== "" || (argument !== "" && argument !== instructions);
  // Both the Cancel button and the dialog's own closing come through here with the `unsaved` flag.
  // A successful start calls `onClose` directly, as there is no text left to lose.
  const leave = (): void => leaveText(unsaved, onClose);
  // Null disables the submit button. Both texts are trimmed first, so an argument of three spaces
  // counts as missing.
  const target = reviewTarget(type, argument.trim(), title.trim());

  // However it closes; after a start the promise has its value already.
  useEffect(() => () => settle(false), [settle]);

  const submitReview = (event: FormEvent): void => {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    if (!target) return;
    void run(
      () => startReview(target),
      () => {
        // Must come before `onClose`: closing unmounts the dialog, and its cleanup settles with
        // `false`. In the other order a started review could be reported as not started.
        settle(undefined);
        onClose();
      },
    );
  };

  // Has no entry for "uncommittedChanges", which takes no argument; the form checks for that type
  // before it looks up a label.
  const argumentLabels = {
    baseBranch: t("基准分支", "Base branch"),
    commit: t("提交 SHA", "Commit SHA"),
    custom: t("审查要求", "Instructions"),
  };
  return (
    <Dialog
      className="review-dialog"
      aria-label="Codex review"
      title={t("代码审查", "Code review")}
      initialFocus='[role="combobox"]'
      locked={busy}
      unsaved={unsaved}
      onClose={leave}
    >
      <form className="panel-body" onSubmit={submitReview}>
        <Field label={t("审查范围", "Review target")}>
          <PlainSelect
            className="framed-select"
            aria-label="Review target"
            value={type}
            disabled={busy}
            onChange={({ target: { value } }) => {
              // The select gives a plain string. Looking it up in `reviewTypes` yields a properly
              // typed value without a cast, and an unknown one falls back to "custom".
              setType(reviewTypes.find((known) => known === value) ?? "custom");
              // A branch name is no SHA and no instruction, so the argument does not carry over to
              // another type.
              setArgument("");
            }}
          >
            <option value="uncommittedChanges">{t("未提交的更改", "Uncommitted changes")}</option>
            <option value="baseBranch">{t("与分支比较", "Compare with branch")}</option>
            <option value="commit">{t("指定提交", "Specific commit")}</option>
            <option value="custom">{t("自定义审查要求", "Custom instructions")}</option>
          </PlainSelect>
        </Field>
        {type !== "uncommittedChanges" && (
          <Field label={argumentLabels[type]}>
            <textarea
              className={type === "custom" ? "text-field" : "text-field is-code"}
              aria-label="Review argument"
              required
              rows={type === "custom" ? 4 : 1}
              disabled={busy}
              value={argument}
              onChange={({ target: { value } }) => setArgument(value)}
            />
          </Field>
        )}
        {type === "commit" && (
          <Field label={t("标题（可选）", "Title (optional)")}>
            <input
              className="text-field"
              disabled={busy}
              value={title}
              onChange={({ target: { value } }) => setTitle(value)}
            />
          </Field>
        )}
        <p className="panel-note">
          {t(
            "在所选方框后新建审查方框，结果会实时显示。",
            "Create a review card after the selected card and stream the results.",
          )}
        </p>
        {error !== null && <NoticeLine tone="red">{translateError(error)}</NoticeLine>}
        <footer className="panel-foot">
          <button type="button" className="button" disabled={busy} onClick={leave}>
            {t("取消", "Cancel")}
          </button>
          <button type="submit" className="button button-ink" disabled={busy || !target}>
            {busy ? t("正在启动…", "Starting…") : t("开始审查", "Start review")}
          </button>
        </footer>
      </form>
    </Dialog>
  );
};

const Field = ({ label, children }: { readonly label: string; readonly children: ReactNode }) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: it is among the children
  <label className="panel-field">
    <span>{label}</span>
    {children}
  </label>
);

/**
 * `as const` keeps the literal types, so that `find` returns a review type and not just a string.
 * It may stand below the component because it is read only when the selection changes.
 */
const reviewTypes = ["uncommittedChanges", "baseBranch", "commit", "custom"] as const;

/** Null while something is missing. */
const reviewTarget = (type: ReviewTarget["type"], argument: string, title: string): ReviewTarget | null => {
  // Comes before the check for an empty argument, since this type is complete without one.
  if (type === "uncommittedChanges") return { type };
  if (!argument) return null;
  switch (type) {
    case "baseBranch":
      return { type, baseBranch: argument };
    case "commit":
      // Spreading an empty string adds nothing, so the `title` key is absent when no title was
      // given: "abc123" with "" becomes `{ type: "commit", sha: "abc123" }`.
      return { type, sha: argument, ...(title && { title }) };
    case "custom":
      return { type, instructions: argument };
  }
};
