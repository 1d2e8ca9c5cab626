/*
 * Offers Chat and Agent as a segmented switch, translating between its two string values and the
 * boolean that callers use.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { SegmentedSwitch } from "./segmented-switch.tsx";

interface ExecutionModeSwitchProps {
  /** Whether an agent is to answer. */
  readonly agent: boolean;
  /**
   * Disables both options, whereas `agentDisabledReason` disables Agent alone and becomes that
   * button's title.
   */
  readonly disabled: boolean;
  readonly agentDisabledReason?: string | undefined;
  readonly onChange: (agent: boolean) => void;
}

export const ExecutionModeSwitch = ({ agent, disabled, agentDisabledReason, onChange }: ExecutionModeSwitchProps) => {
  const { t } = useLanguage();
  return (
    <SegmentedSwitch
      label={t("执行模式", "Execution mode")}
      options={[
        { value: "chat", name: "Chat" },
        { value: "agent", name: "Agent", disabledReason: agentDisabledReason },
      ]}
      value={agent ? "agent" : "chat"}
      disabled={disabled}
      onChange={(value) => onChange(value === "agent")}
    />
  );
};
