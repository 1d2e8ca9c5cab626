/*
 * Draws the toggles for the fast mode, a goal, a batch task and a loop. Fast is one of the
 * settings, which last, while the other three belong to the next message alone and go through
 * `changeNextMessage`. They exclude each other because each press also clears what it does not
 * set.
 */
import { useLanguage } from "#engine/language/use-language.ts";
import { AgentModeToggles } from "../agent/agent-mode-toggles.tsx";
import { AgentToggle } from "../agent/agent-toggle.tsx";
import { useAgentTarget } from "../agent/target/agent-target.ts";
import { changeNextMessage, changeSettings, useClaudeOptions, useNextMessage } from "./claude-choices.ts";

/** What is special about the next message. A goal, a batch task and a loop exclude each other. */
export const ClaudeToggles = () => {
  const { t } = useLanguage();
  // `settings.fast` is already false where fast mode is not offered, even if the user wants it;
  // `fastOffered` tells whether the toggle can be used.
  const { settings, fastOffered } = useClaudeOptions();
  const { goal, command } = useNextMessage();
  const isReady = useAgentTarget(({ target }) => target?.ready === true);
  // With "batch" on, pressing Loop gives "loop", and pressing Loop again gives null. The goal is
  // cleared either way.
  const toggleCommand = (name: "batch" | "loop") =>
    changeNextMessage({ command: command === name ? null : name, goal: false });
  return (
    <>
      <AgentModeToggles
        engine="claude"
        fast={settings.fast}
        goal={goal}
        onFast={() => changeSettings({ fast: !settings.fast })}
        onGoal={() => changeNextMessage({ goal: !goal, command: null })}
        disabled={!isReady}
        fastDisabled={!fastOffered}
      />
      <AgentToggle
        name="Batch"
        marker="data-claude-batch"
        icon="box"
        tone="neutral"
        explanation={t(
          "Batch：输入批量任务后发送给 Claude 执行；再次点击取消选择。",
          "Batch: enter a batch task and send it to Claude; click again to deselect.",
        )}
        on={command === "batch"}
        onPress={() => toggleCommand("batch")}
      />
      <AgentToggle
        name="Loop"
        marker="data-claude-loop"
        icon="refresh"
        tone="neutral"
        explanation={t(
          "Loop：按指定间隔重复执行任务，例如 1m 检查进度。执行电脑需保持 App 开启，点击停止结束循环。",
          "Loop: repeat a task at an interval, for example 1m check progress. Keep the app open on the execution computer; Stop ends the loop.",
        )}
        on={command === "loop"}
        onPress={() => toggleCommand("loop")}
      />
    </>
  );
};
