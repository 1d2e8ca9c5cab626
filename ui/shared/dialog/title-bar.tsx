import type { ReactNode } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "../icons/action-icon.tsx";

interface TitleBarProps {
  /** Of the heading, which names the dialog. */
  readonly id?: string;
  readonly title: ReactNode;
  /** What the close button is called. */
  readonly closeLabel?: string | undefined;
  readonly closeDisabled?: boolean;
  readonly onClose: () => void;
  /** Buttons before the close button. */
  readonly children?: ReactNode;
}

export const TitleBar = ({ id, title, closeLabel, closeDisabled, onClose, children }: TitleBarProps) => {
  const { t } = useLanguage();
  const label = closeLabel ?? t("关闭", "Close");
  return (
    <header className="panel-head">
      <h2 id={id}>{title}</h2>
      {children}
      <button
        type="button"
        className="icon-button"
        aria-label={label}
        title={label}
        disabled={closeDisabled}
        onClick={onClose}
      >
        <ActionIcon kind="close" />
      </button>
    </header>
  );
};
