/*
 * Binds panel requests to one Codex. `selectedCodex` checks the connection, reads the canvas, the
 * card and the target once, and returns a function that keeps them, whatever is selected later.
 * `runCodexCommandPanel` binds anew for each request and so follows the selection.
 */
import { pickText } from "#engine/language/language-store.ts";
import type { CommandPanelRequest } from "#engine/remote/commands/codex-panels.ts";
import { runRemoteCommandPanel } from "#ui/agent/requests/run-remote-command-panel.ts";
import { appStore } from "#ui/store/app-store.ts";
import { agentTargetStore } from "../../agent/target/agent-target.ts";
import { codexOptions } from "../codex-choices.ts";

export type RunCodexPanel = (request: CommandPanelRequest, signal?: AbortSignal) => Promise<unknown>;

/** Asks the Codex of the selected card, or of the computer that was chosen for a new session. */
export const runCodexCommandPanel: RunCodexPanel = async (request, signal) => selectedCodex()(request, signal);

/** The same Codex for requests that belong together, whatever the user turns to between them. */
export const selectedCodex = (): RunCodexPanel => {
  assertConnected();
  const { currentCanvasId, selectedNodeId } = appStore.getState();
  const { target } = agentTargetStore.getState();
  // For an existing session `assertConnected` looks at the state alone, so the device still has to
  // be checked.
  if (!target?.device) throw new Error(pickText("请先选择执行电脑。", "Select an execution computer first."));
  const { device, newSession, directory } = target;
  // An existing session is found by its card. A new one has no card yet and is placed by its
  // directory instead.
  const place = {
    device,
    canvasId: currentCanvasId,
    nodeId: newSession ? null : selectedNodeId,
    directory: newSession ? directory : undefined,
  };
  const settings = codexOptions()?.settings;
  return (request, signal) => {
    // Only enabling voice in a new session carries the chosen settings; other requests go without
    // them.
    const beginsVoice = newSession && request.command === "voice" && request.action === "enable";
    return runRemoteCommandPanel({ ...place, settings: beginsVoice ? settings : undefined }, request, signal);
  };
};

export const assertConnected = (): void => {
  const { target } = agentTargetStore.getState();
  // A new session is as ready as its computer; an existing one has a state of its own.
  const isConnected = target?.newSession ? target.device?.snapshot.ready : target?.state === "ready";
  if (!isConnected) {
    throw new Error(pickText("请先连接执行电脑和 Codex。", "Connect the execution computer and Codex first."));
  }
};
