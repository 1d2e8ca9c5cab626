/*
 * Shows a message in a line with a close button, whose translated label serves as both accessible
 * name and tooltip. It keeps no state: closing it just calls `onDismiss`, so the owner of the text
 * has to stop rendering it.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { NoticeLine } from "#ui/shared/panel/notice-line.tsx";
import "./slash-menu.css";

interface CommandStatusProps {
  readonly onDismiss: () => void;
  readonly children: string;
}

/** What came of the last command. */
export const CommandStatus = ({ onDismiss, children }: CommandStatusProps) => {
  const { t } = useLanguage();
  const label = t("关闭命令提示", "Dismiss command message");
  return (
    <div className="command-status">
      <NoticeLine
        button={
          <button type="button" className="icon-button" aria-label={label} title={label} onClick={onDismiss}>
            <ActionIcon kind="close" />
          </button>
        }
      >
        {children}
      </NoticeLine>
    </div>
  );
};
