/*
 * Keeps a draft of kind, text and log choice in one state object, which each control updates by
 * merging in its own field. Submitting hands the whole object to the parent through `onSend`; the
 * form itself contacts no computer and learns no result. The parent therefore decides with
 * `disabled` when the controls are locked.
 */
import { type FormEvent, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { PlainSelect } from "#ui/shared/controls/icon-select.tsx";

export interface Feedback {
  /**
   * One of the option values below: "bug", "bad", "good" or "other". It starts as "bug".
   */
  readonly kind: string;
  readonly text: string;
  readonly includeLogs: boolean;
}

interface FeedbackFormProps {
  readonly disabled: boolean;
  /**
   * Called on edits of the text only, before the draft changes. Another kind or a ticked box does
   * not call it.
   */
  readonly onType: () => void;
  readonly onSend: (feedback: Feedback) => void;
}

/** Keeps what was written after it was sent. */
export const FeedbackForm = ({ disabled, onType, onSend }: FeedbackFormProps) => {
  const { t } = useLanguage();
  const [feedback, setFeedback] = useState<Feedback>({ kind: "bug", text: "", includeLogs: false });
  // Merges into the `feedback` of the current render, so two calls within one event would keep
  // only the second change.
  const change = (changes: Partial<Feedback>): void => setFeedback({ ...feedback, ...changes });
  const submit = (event: FormEvent): void => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault();
    // The text goes out untrimmed: " hi " keeps its spaces. The button trims only to see whether
    // anything was written.
    onSend(feedback);
  };
  return (
    <form className="feedback-form" onSubmit={submit}>
      <div className="panel-field">
        <span>{t("反馈类型", "Feedback type")}</span>
        <PlainSelect
          className="framed-select"
          aria-label={t("反馈类型", "Feedback type")}
          value={feedback.kind}
          disabled={disabled}
          onChange={({ target }) => change({ kind: target.value })}
        >
          <option value="bug">Bug</option>
          <option value="bad">{t("不满意", "Bad result")}</option>
          <option value="good">{t("满意", "Good result")}</option>
          <option value="other">{t("其他", "Other")}</option>
        </PlainSelect>
      </div>
      <label className="panel-field">
        <span>{t("反馈内容", "Feedback description")}</span>
        <textarea
          className="text-field"
          rows={4}
          maxLength={16_000}
          disabled={disabled}
          value={feedback.text}
          onChange={({ target }) => {
            onType();
            change({ text: target.value });
          }}
        />
      </label>
      <div className="panel-tools">
        <label className="check-row">
          <input
            type="checkbox"
            checked={feedback.includeLogs}
            disabled={disabled}
            onChange={({ target }) => change({ includeLogs: target.checked })}
          />
          {t("附带诊断日志", "Include diagnostic logs")}
        </label>
        <button type="submit" className="button button-ink" disabled={disabled || !feedback.text.trim()}>
          {t("发送反馈", "Send feedback")}
        </button>
      </div>
    </form>
  );
};
