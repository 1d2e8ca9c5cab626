import { useLanguage } from "#engine/language/use-language.ts";
import { AgentModeToggles } from "../agent/agent-mode-toggles.tsx";
import { useAgentTarget } from "../agent/target/agent-target.ts";
import { AgentTargetRows } from "../agent/target/agent-target-rows.tsx";
import { FollowAgentTarget } from "../agent/target/follow-agent-target.tsx";
import { ComposerFrame, type ComposerPlace } from "../parts/composer-frame.tsx";
import { changeToggles, pickSettings, useCodexOptions } from "./codex-choices.ts";
import { CodexContextLine } from "./codex-context-line.tsx";
import { codexMode } from "./codex-mode.ts";
import { SessionSelects } from "./session-selects.tsx";

export const CodexFollower = () => <FollowAgentTarget engine="codex" />;

export const CodexComposer = (place: ComposerPlace) => {
  const { t } = useLanguage();
  return (
    <ComposerFrame
      {...place}
      mode={codexMode}
      context={<CodexContextLine />}
      target={(collapseButton) => (
        <AgentTargetRows engine="codex" modeChoice={place.modeChoice} trailingControls={collapseButton} />
      )}
      tools={<CodexToggles />}
      selects={<CodexSelects />}
      field={{ placeholder: t("描述要 Codex Agent 完成的任务…", "Describe the task for Codex Agent…") }}
      stopLabel={t("停止远程执行", "Stop remote execution")}
    />
  );
};

const CodexToggles = () => {
  const options = useCodexOptions();
  const isReady = useAgentTarget(({ target }) => target?.ready === true);
  const { fast, goal } = options?.toggles ?? { fast: false, goal: false };
  const isPlanning = options?.settings.collaborationMode === "plan";
  return (
    <AgentModeToggles
      engine="codex"
      fast={fast}
      goal={goal}
      plan={isPlanning}
      onFast={() => changeToggles({ fast: !fast })}
      onGoal={() => changeToggles({ goal: !goal })}
      onPlan={() => changeToggles({ collaborationMode: isPlanning ? "default" : "plan" })}
      disabled={!isReady}
      fastDisabled={!options?.fastOffered}
    />
  );
};

const CodexSelects = () => {
  const options = useCodexOptions();
  const isReady = useAgentTarget(({ target }) => target?.ready === true);
  const models = useAgentTarget(({ target }) => target?.device?.snapshot.models);
  return (
    <SessionSelects models={models ?? []} value={options?.settings ?? {}} disabled={!isReady} onChange={pickSettings} />
  );
};
