import { Tooltip } from "#ui/shared/controls/tooltip.tsx";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import type { ActionIconKind } from "#ui/shared/icons/action-icon-paths.ts";
import "./agent-parts.css";

interface AgentToggleProps {
  readonly name: string;
  /** The attribute by which the page finds it, such as "data-codex-fast". */
  readonly marker: `data-${string}`;
  readonly icon: ActionIconKind;
  readonly tone: "amber" | "blue" | "violet" | "neutral";
  readonly explanation: string;
  readonly on: boolean;
  readonly disabled?: boolean;
  readonly onPress: () => void;
}

/** Changes how an agent takes the next message. What is disabled never looks on. */
export const AgentToggle = (props: AgentToggleProps) => {
  const { name, marker, icon, tone, explanation, on, disabled = false, onPress } = props;
  const isOn = on && !disabled;
  return (
    <Tooltip text={explanation}>
      <button
        type="button"
        className={`composer-tool-button agent-toggle ${isOn ? "is-active" : ""}`}
        data-tone={tone}
        {...{ [marker]: "" }}
        aria-label={name}
        aria-pressed={isOn}
        disabled={disabled}
        onClick={onPress}
      >
        <ActionIcon kind={icon} />
        <span>{name}</span>
      </button>
    </Tooltip>
  );
};
