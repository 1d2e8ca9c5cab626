import { useLanguage } from "#engine/language/use-language.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { agentNames } from "#ui/agent/agent-names.ts";
import { Tooltip } from "#ui/shared/controls/tooltip.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";

interface ReferenceButtonProps {
  readonly engine: AgentEngine;
  readonly enabled: boolean;
  /** While it is open. */
  readonly listId: string | undefined;
  readonly onPress: () => void;
}

export const ReferenceButton = ({ engine, enabled, listId, onPress }: ReferenceButtonProps) => {
  const { t } = useLanguage();
  const isCodex = engine === "codex";
  const label = isCodex
    ? t("引用文件、应用、技能、工具或浏览器", "Reference files, apps, skills, tools or browsers")
    : t("引用文件、目录或技能", "Reference files, folders or skills");
  const explanation = isCodex
    ? t(
        "引用文件、应用、技能、工具或浏览器，为下一条消息添加上下文。",
        "Reference files, apps, skills, tools or browsers to add context to your next message.",
      )
    : t(
        "引用执行电脑上的文件、目录或技能，为下一条消息添加上下文。",
        "Reference files, folders or skills on the execution computer to add context to your next message.",
      );
  const whenDisabled = t(
    `在 ${agentNames[engine]} 的新消息中选择引用`,
    `Select references in a new ${agentNames[engine]} message`,
  );
  return (
    <Tooltip text={enabled ? explanation : whenDisabled}>
      <button
        type="button"
        className={listId ? "composer-tool-button is-active" : "composer-tool-button"}
        data-codex-mentions
        aria-label={label}
        aria-expanded={listId !== undefined}
        aria-controls={listId}
        disabled={!enabled}
        onClick={onPress}
      >
        <ActionIcon kind="at" />
      </button>
    </Tooltip>
  );
};
