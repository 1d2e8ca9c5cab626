/*
 * Draws the composer line that shows which agent is in use. A locked line is a plain chip with the
 * agent's name and offers no choice; otherwise a switch between the two engines reports a choice
 * through onChange. The choice itself is held by the caller, which passes it back as value.
 */
import type { ReactNode } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { agentNames } from "#ui/agent/agent-names.ts";
import { SegmentedSwitch } from "../parts/segmented-switch.tsx";
import "./agent-parts.css";

interface AgentEngineSwitchProps {
  readonly value: AgentEngine;
  /** The canvas belongs to this agent: it is named, and cannot be changed. */
  readonly locked: boolean;
  /**
   * Counts only while the line is not locked. The switch then stays visible but cannot be used,
   * and its title tells why.
   */
  readonly disabled: boolean;
  readonly onChange: (engine: AgentEngine) => void;
  /** At the end of the line. */
  readonly trailingControls?: ReactNode;
}

export const AgentEngineSwitch = ({ value, locked, disabled, onChange, trailingControls }: AgentEngineSwitchProps) => {
  const { t } = useLanguage();
  return (
    <div className="composer-row">
      {locked ? (
        <span className="chip" data-agent-engine={value}>
          {agentNames[value]}
        </span>
      ) : (
        <SegmentedSwitch<AgentEngine>
          label={t("Agent 引擎", "Agent engine")}
          title={
            disabled
              ? t(
                  "对话开始后不能更换 Agent，请新建画布。",
                  "Create a new canvas to change the agent after a conversation starts.",
                )
              : undefined
          }
          options={[
            { value: "codex", name: agentNames.codex },
            { value: "claude-code", name: agentNames["claude-code"] },
          ]}
          value={value}
          disabled={disabled}
          onChange={onChange}
        />
      )}
      {trailingControls}
    </div>
  );
};
