/*
 * Draws the switches for how an agent takes the next message, each built from the same toggle.
 * Whether they are on comes from the caller, and a press only calls back, so nothing changes until
 * new props arrive. The engine picks the explanations and goes into the marker attributes, such as
 * data-codex-fast.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { AgentToggle } from "./agent-toggle.tsx";

interface AgentModeTogglesProps {
  readonly engine: "codex" | "claude";
  readonly fast: boolean;
  readonly goal: boolean;
  readonly onFast: () => void;
  readonly onGoal: () => void;
  /** Codex alone can plan. */
  readonly plan?: boolean;
  /**
   * Its presence decides whether Plan is drawn at all; the engine is not asked. Without it, the
   * value of plan has no effect.
   */
  readonly onPlan?: () => void;
  readonly disabled: boolean;
  /**
   * Switches off Fast alone, for when the other toggles can still be used.
   */
  readonly fastDisabled: boolean;
}

/** Fast, Goal and Plan. They keep no state of their own. */
export const AgentModeToggles = (props: AgentModeTogglesProps) => {
  const { engine, fast, goal, plan = false, onFast, onGoal, onPlan, disabled } = props;
  const { t } = useLanguage();
  // Either reason is enough for Fast, whereas Goal and Plan heed only the general one. With engine
  // "codex", disabled false and fastDisabled true, Fast shows fastTexts.disabled while Goal still
  // shows goalTexts.codex.
  const fastDisabled = disabled || props.fastDisabled;
  return (
    <>
      <AgentToggle
        name="Fast"
        marker={`data-${engine}-fast`}
        icon="bolt"
        tone="amber"
        explanation={t(...fastTexts[fastDisabled ? "disabled" : engine])}
        on={fast}
        disabled={fastDisabled}
        onPress={onFast}
      />
      <AgentToggle
        name="Goal"
        marker={`data-${engine}-goal`}
        icon="goal"
        tone="blue"
        explanation={t(...goalTexts[engine])}
        on={goal}
        disabled={disabled}
        onPress={onGoal}
      />
      {onPlan && (
        <AgentToggle
          name="Plan"
          marker={`data-${engine}-plan`}
          icon="plan"
          tone="violet"
          explanation={t(
            "Plan：下一轮先讨论并制定计划；再次点击返回执行模式。",
            "Plan: discuss and prepare a plan on the next turn. Click again to return to execution mode.",
          )}
          on={plan}
          disabled={disabled}
          onPress={onPlan}
        />
      )}
    </>
  );
};

/**
 * The pairs are spread into t(), so their order must be that of its arguments: Chinese first, then
 * English.
 */
type BothLanguages = readonly [chinese: string, english: string];

/**
 * Keyed by engine, with one more entry that takes the place of either engine's text while Fast is
 * disabled.
 */
const fastTexts: Readonly<Record<"codex" | "claude" | "disabled", BothLanguages>> = {
  codex: [
    "Fast：为支持的模型启用快速服务档位，优先响应速度，从下一轮生效。",
    "Fast: use the fast service tier on supported models to prioritize response speed, starting with the next turn.",
  ],
  claude: [
    "Fast：为支持的 Claude 模型启用快速模式，从下一轮生效。",
    "Fast: enable fast mode for supported Claude models, starting with the next turn.",
  ],
  disabled: [
    "当前执行端或模型未确认支持 Fast，暂不可用。",
    "Fast is unavailable: support has not been confirmed for this execution host and model.",
  ],
};

/**
 * There is no entry for the disabled state: Goal keeps its usual explanation then.
 */
const goalTexts: Readonly<Record<"codex" | "claude", BothLanguages>> = {
  codex: [
    "Goal：将本条消息作为持续执行的目标发送；发送后开关自动关闭。",
    "Goal: send this message as an ongoing objective. The toggle turns off after sending.",
  ],
  claude: [
    "Goal：将本条消息作为目标，持续执行直到达成、无法达成或手动停止。",
    "Goal: keep working on this message’s objective until achieved, impossible, or manually stopped.",
  ],
};
