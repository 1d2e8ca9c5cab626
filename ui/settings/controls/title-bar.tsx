import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import "./title-bar.css";

interface TitleBarProps {
  /** Of the heading, which names the dialog. */
  readonly id: string;
  readonly title: string;
  readonly onClose: () => void;
}

export const TitleBar = ({ id, title, onClose }: TitleBarProps) => {
  const { t } = useLanguage();
  return (
    <div className="settings-header">
      <h2 id={id}>{title}</h2>
      <button type="button" className="icon-button" aria-label={t("关闭", "Close")} onClick={onClose}>
        <ActionIcon kind="close" />
      </button>
    </div>
  );
};
