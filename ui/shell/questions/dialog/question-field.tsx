/*
 * Renders one question as a fieldset with its options, a text field and a button for attachments.
 * All of them read and change the draft of the whole request, in which texts and ticks are kept by
 * question id. For a single choice the picked label becomes the text of the answer, so options and
 * field show the same value; ticks of a multiple choice are kept apart from the text. Every change
 * goes through changeDraft and comes back as a new render.
 */
import { useId, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { RemoteQuestion } from "#engine/remote/devices/question-sets.ts";
import { AttachIcon } from "#ui/shared/icons/composer-icons.tsx";
import { useFieldText } from "#ui/shared/use-field-text.ts";
import { useFittedHeight } from "#ui/shared/use-fitted-height.ts";
import type { UserInputRequest } from "#ui/store/app-state.ts";
import { withEntry } from "#ui/store/immutable-updates.ts";
import { pickFiles } from "../state/question-attachments.ts";
import { changeDraft, useQuestionEntry } from "../state/question-store.ts";

/**
 * The draft is found by request.id and this question's part of it by question.id; number is just
 * what the legend shows, counted from 1.
 */
interface QuestionFieldProps {
  readonly request: UserInputRequest;
  readonly question: RemoteQuestion;
  readonly number: number;
  /** It still takes an answer. */
  readonly open: boolean;
}

/** One question: what can be chosen, and a field for words of one's own. */
export const QuestionField = ({ request, question, number, open }: QuestionFieldProps) => {
  const { t } = useLanguage();
  const fieldId = useId();
  const { draft, task } = useQuestionEntry(request.id);
  const text = draft.texts.get(question.id) ?? "";
  // Replaces this question's text and keeps those of the others. Typing and picking a radio button
  // both end here, so each overwrites what the other left.
  const write = (answer: string): void =>
    changeDraft(request.id, { texts: withEntry(draft.texts, question.id, answer) });
  // Files go to the request and not to one question, so this button does the same under each of
  // them. Any running task disables it, while the whole fieldset is locked only during submitting.
  const attachLabel = t("添加附件", "Add attachments");
  return (
    <fieldset disabled={task === "submitting"}>
      <legend>{`${number}. ${question.header}`}</legend>
      <p className="question-text select-text">{question.question}</p>
      <Options request={request} question={question} text={text} open={open} onChoose={write} />
      <label htmlFor={fieldId}>{t("你的回答（也可以自由填写）", "Your answer (you can type your own)")}</label>
      <div className="question-answer">
        <AnswerField id={fieldId} isSecret={question.isSecret === true} readOnly={!open} text={text} onChange={write} />
        <button
          type="button"
          className="icon-button"
          title={attachLabel}
          aria-label={attachLabel}
          aria-busy={task === "attaching"}
          disabled={!open || task !== null}
          onClick={() => pickFiles(request)}
        >
          <AttachIcon />
        </button>
      </div>
    </fieldset>
  );
};

interface OptionsProps extends Pick<QuestionFieldProps, "request" | "question" | "open"> {
  readonly text: string;
  readonly onChoose: (label: string) => void;
}

/**
 * Radio buttons for a single choice, checkboxes for several. A radio button is checked when the
 * text equals its label, so typing other words clears the choice and typing the exact label makes
 * it.
 */
const Options = ({ request, question, text, open, onChoose }: OptionsProps) => {
  const { draft } = useQuestionEntry(request.id);
  // A question without options renders none and leaves just the text field.
  const { id, options = [], multiSelect } = question;
  const ticked = draft.ticked.get(id) ?? [];
  const toggle = (label: string): void => {
    const others = ticked.filter((other) => other !== label);
    // If taking the label out made the list shorter, it was ticked and stays out; otherwise it is
    // added at the end. From A and B, toggling A leaves B, and toggling C gives A, B, C.
    const next = others.length < ticked.length ? others : [...ticked, label];
    changeDraft(request.id, { ticked: withEntry(draft.ticked, id, next) });
  };
  return options.map(({ label, description }) => (
    <label key={label} className="check-row">
      <input
        type={multiSelect ? "checkbox" : "radio"}
        name={`${request.id}/${id}`}
        disabled={!open}
        checked={multiSelect ? ticked.includes(label) : text === label}
        onChange={() => (multiSelect ? toggle(label) : onChoose(label))}
      />
      <span>
        {label}
        {description && <small>{description}</small>}
      </span>
    </label>
  ));
};

interface AnswerFieldProps {
  readonly id: string;
  readonly isSecret: boolean;
  /** What was written when the time ran out can still be copied. */
  readonly readOnly: boolean;
  readonly text: string;
  readonly onChange: (text: string) => void;
}

/**
 * Limits what the user can type or paste, in UTF-16 units; text that a script sets is not cut.
 */
const maxLength = 16_000;

const AnswerField = ({ id, isSecret, readOnly, text, onChange }: AnswerFieldProps) => {
  // Stays null for a secret answer, which has no textarea, while both hooks below are still
  // called, since hooks may not depend on a condition.
  const area = useRef<HTMLTextAreaElement>(null);
  // The textarea is given no value, unlike the password input, so the draft's text has to reach it
  // through the ref. A picked option would otherwise not appear in the field.
  useFieldText(area, text);
  useFittedHeight(area, text);
  const attributes = { id, className: "text-field", maxLength, readOnly, autoComplete: "off" };
  return isSecret ? (
    <input {...attributes} type="password" value={text} onChange={({ target }) => onChange(target.value)} />
  ) : (
    <textarea {...attributes} ref={area} rows={1} onChange={({ target }) => onChange(target.value)} />
  );
};
