import { useEffect } from "react";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { useAgentTarget } from "../agent/target/agent-target.ts";
import { FollowAgentTarget } from "../agent/target/follow-agent-target.tsx";
import { useDroppedFiles } from "../draft/dropped-files.ts";
import { addFiles } from "./claude-attachments.ts";
import { adoptSettings, changeNextMessage, useNextMessage } from "./claude-choices.ts";

/** What goes on as long as the canvas is Claude Code's, whether or not its composer is in sight. */
export const ClaudeFollower = () => {
  const { session } = useNextMessage();
  useReportedSettings();
  useSessionFromHistory();
  useDroppedFiles(addFiles);
  return <FollowAgentTarget engine="claude-code" directory={session?.directory} />;
};

const useReportedSettings = (): void => {
  const canvasId = useAppStore(({ currentCanvasId }) => currentCanvasId);
  const canvas = useAgentTarget(({ target }) => target?.canvas);
  useEffect(() => {
    if (canvas?.claudeSettings && canvas.id === canvasId) adoptSettings(canvasId, canvas.claudeSettings);
  }, [canvas, canvasId]);
};

const useSessionFromHistory = (): void => {
  const session = useAppStore(({ claudeSessionDraft, nodes }) => (nodes.size === 0 ? claudeSessionDraft : null));
  useEffect(() => {
    if (!session) return;
    changeNextMessage({ session });
    appStore.setState({ claudeSessionDraft: null });
  }, [session]);
};
