/*
 * Keeps the state around a Claude Code canvas up to date without drawing a composer. It follows
 * the agent target in the session's directory, takes in dropped files, and adopts the settings
 * that come with the target's canvas.
 */
import { useEffect } from "react";
import { useAppStore } from "#ui/store/app-store.ts";
import { FollowAgentTarget } from "../agent/follow-agent-target.tsx";
import { SelectedSideChat } from "../agent/selected-side-chat.tsx";
import { useAgentTarget } from "../agent/target/agent-target.ts";
import { useDroppedFiles } from "../draft/dropped-files.ts";
import { addFiles } from "./claude-attachments.ts";
import { adoptSettings, useNextMessage, useNextMessageEndsWithPlace } from "./claude-choices.ts";

/** What goes on as long as the canvas is Claude Code's, whether or not its composer is in sight. */
export const ClaudeFollower = () => {
  // Without a chosen session the directory passed on is undefined.
  const { session } = useNextMessage();
  useReportedSettings();
  useNextMessageEndsWithPlace();
  useDroppedFiles(addFiles);
  return (
    <>
      <FollowAgentTarget engine="claude-code" directory={session?.directory} />
      <SelectedSideChat engine="claude-code" />
    </>
  );
};

const useReportedSettings = (): void => {
  const canvasId = useAppStore(({ currentCanvasId }) => currentCanvasId);
  const canvas = useAgentTarget(({ target }) => target?.canvas);
  useEffect(() => {
    // The canvas id and the target come from separate stores and need not change together. If "b"
    // is current while the target still holds canvas "a", nothing is adopted, so the settings of
    // "a" do not end up under "b". The effect runs again once the target brings canvas "b".
    if (canvas?.claudeSettings && canvas.id === canvasId) adoptSettings(canvasId, canvas.claudeSettings);
  }, [canvas, canvasId]);
};
