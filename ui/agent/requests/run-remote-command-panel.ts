import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import type { CommandPanelRequest } from "#engine/remote/commands/codex-panels.ts";
import type { RemoteSettings } from "#engine/remote/commands/envelope.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { failureText } from "#engine/shared/failures.ts";
import { pollRemoteCommand, type RequestTexts } from "./poll-remote-command.ts";

export interface PanelTarget {
  readonly device: RemoteDevice;
  /** Null while there is none yet. */
  readonly canvasId: string | null;
  readonly nodeId: string | null;
  readonly directory?: string | undefined;
  /** For a voice conversation that begins a session, and nothing else. */
  readonly settings?: RemoteSettings | undefined;
}

const texts: RequestTexts = {
  timedOut: "执行结果尚未确认，请刷新查看 / Result unconfirmed; refresh to check",
  unlisted: failureText(remoteFailures.commandUnlisted),
  failed: failureText(remoteFailures.noCommandResult),
};

/** Runs a native command of Codex on its computer. Whoever asked parses the panel that comes back. */
export const runRemoteCommandPanel = async (
  { device, canvasId, nodeId, directory, settings }: PanelTarget,
  commandPanel: CommandPanelRequest,
  signal?: AbortSignal,
): Promise<unknown> => {
  if (!device.snapshot.commandPanels) {
    throw new Error(
      "请更新执行电脑以支持原生命令面板 / Update the execution computer to support native command panels",
    );
  }
  return await pollRemoteCommand(
    device,
    {
      action: "command",
      commandPanel,
      nodeId,
      ...(canvasId !== null && { canvasId }),
      ...(settings && { settings }),
      ...(directory !== undefined && { directory }),
    },
    { readAnswer: ({ commandPanel: panel }) => panel ?? undefined, texts, signal },
  );
};
