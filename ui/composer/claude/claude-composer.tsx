import { useLanguage } from "#engine/language/use-language.ts";
import { AgentTargetRows } from "../agent/target/agent-target-rows.tsx";
import { FollowAgentTarget } from "../agent/target/follow-agent-target.tsx";
import { ComposerFrame, type ComposerPlace } from "../parts/composer-frame.tsx";
import { useNextMessage } from "./claude-choices.ts";
import { ClaudeContextLine } from "./claude-context-line.tsx";
import { claudeMode } from "./claude-mode.ts";
import { ClaudeSelects } from "./claude-selects.tsx";
import { ClaudeToggles } from "./claude-toggles.tsx";

/** What goes on as long as the canvas is Claude Code's, whether or not its composer is in sight. */
export const ClaudeFollower = () => {
  const { session } = useNextMessage();
  return <FollowAgentTarget engine="claude-code" directory={session?.directory} />;
};

export const ClaudeComposer = (place: ComposerPlace) => {
  const { t } = useLanguage();
  return (
    <ComposerFrame
      {...place}
      mode={claudeMode}
      context={<ClaudeContextLine />}
      target={(collapseButton) => (
        <AgentTargetRows engine="claude-code" modeChoice={place.modeChoice} trailingControls={collapseButton} />
      )}
      tools={<ClaudeToggles />}
      selects={<ClaudeSelects />}
      field={{ placeholder: t("描述要 Claude Code 完成的任务…", "Describe the task for Claude Code…") }}
      stopLabel={t("停止", "Stop")}
    />
  );
};
