/*
 * Draws the "/" button of a composer and reports each press. It holds no state: a draft can be a
 * command while no menu is open, so the pressed look and the expanded list come in as two separate
 * props.
 */
import type { MouseEvent } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { Tooltip } from "#ui/shared/controls/tooltip.tsx";

interface SlashButtonProps {
  /** The draft is a command. */
  readonly pressed: boolean;
  /** While the menu is open. */
  readonly listId: string | undefined;
  readonly disabled: boolean;
  readonly onPress: () => void;
}

export const SlashButton = ({ pressed, listId, disabled, onPress }: SlashButtonProps) => {
  const { t } = useLanguage();
  return (
    <Tooltip
      text={t(
        "打开斜杠命令列表，查看可用命令及用法；选择命令后可补充参数再发送。",
        "Open slash commands to browse available commands and usage; select one, add any arguments, then send.",
      )}
    >
      <button
        type="button"
        className={pressed ? "composer-tool-button is-active" : "composer-tool-button"}
        data-agent-slash
        aria-label={t("打开命令列表", "Open slash commands")}
        aria-pressed={pressed}
        aria-expanded={listId !== undefined}
        aria-controls={listId}
        disabled={disabled}
        onMouseDown={keepFocusInField}
        onClick={onPress}
      >
        <span className="slash-sign" aria-hidden="true">
          /
        </span>
      </button>
    </Tooltip>
  );
};

/**
 * The default of a mouse press would move the focus to the button. Preventing it leaves focus and
 * caret in the textarea, and the click still fires.
 */
const keepFocusInField = (event: MouseEvent): void => event.preventDefault();
