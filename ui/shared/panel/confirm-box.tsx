import { type ReactNode, useId } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "../icons/action-icon.tsx";
import "./confirm-box.css";

interface ConfirmBoxProps {
  readonly question: string;
  /** What exactly is to happen: a list or a `code-block`. */
  readonly children?: ReactNode;
  readonly disabled?: boolean;
  readonly onConfirm: () => void;
  readonly onCancel: () => void;
}

/** A question inside a panel, above what it is about. */
export const ConfirmBox = ({ question, children, disabled, onConfirm, onCancel }: ConfirmBoxProps) => {
  const { t } = useLanguage();
  const questionId = useId();
  return (
    <div className="confirm-box" role="alertdialog" aria-labelledby={questionId}>
      <ActionIcon kind="warning" />
      <p id={questionId}>{question}</p>
      {children}
      <footer>
        <button type="button" className="button button-ink" disabled={disabled} onClick={onConfirm}>
          {t("确认", "Confirm")}
        </button>
        <button type="button" className="button" onClick={onCancel}>
          {t("取消", "Cancel")}
        </button>
      </footer>
    </div>
  );
};
