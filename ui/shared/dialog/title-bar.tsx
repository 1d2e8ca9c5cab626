import type { ReactNode } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "../icons/action-icon.tsx";

interface TitleBarProps {
  /** Of the heading, which names the dialog. */
  readonly id?: string;
  readonly title: ReactNode;
  /** What the close button is called. */
  readonly closeLabel?: string | undefined;
  /** The button shows its name, and no cross. */
  readonly closesByWord?: boolean | undefined;
  readonly closeDisabled?: boolean;
  readonly onClose: () => void;
  /** Buttons before the close button. */
  readonly children?: ReactNode;
}

export const TitleBar = ({ id, title, closeLabel, closesByWord, closeDisabled, onClose, children }: TitleBarProps) => {
  const { t } = useLanguage();
  const label = closeLabel ?? t("关闭", "Close");
  return (
    <header className="panel-head">
      <h2 id={id}>{title}</h2>
      {children}
      <button
        type="button"
        className={closesByWord ? "button" : "icon-button"}
        aria-label={label}
        title={closesByWord ? undefined : label}
        disabled={closeDisabled}
        onClick={onClose}
      >
        {closesByWord ? label : <ActionIcon kind="close" />}
      </button>
    </header>
  );
};
