import type { RemoteCommand } from "#engine/remote/commands/envelope.ts";
import type { CardResolution, RemoteDevice } from "#engine/remote/devices/device-records.ts";
import type { CommandState, RemoteCommandRow } from "#engine/remote/relay/command-row.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { TerminalTurnObserver } from "../../notifications/terminal-turn-observer.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";
import { desktopOnly } from "./desktop-only.ts";

/** Several parts of the interface ask again and again, each at its own pace: one read serves those of the same moment. */
const maxAgeMs = 1_000;

export type RemoteAgentApi = ReturnType<typeof createRemoteAgentApi>;

export interface RemoteAgentServices
  extends Pick<WorkspaceServices, "account" | "repo" | "relay" | "agents" | "noticeQueue"> {
  /** Whether the workspace is the one on screen. */
  canOpenNotices(): boolean;
}

/** The user's computers, and what the interface asks them by itself. */
export const createRemoteAgentApi = ({
  account,
  repo,
  relay,
  agents,
  noticeQueue,
  canOpenNotices,
}: RemoteAgentServices) => {
  const observer = new TerminalTurnObserver();

  /** The turns that the user saw running and that have ended become notices before sync brings their cards. */
  const announceEnds = async (devices: readonly RemoteDevice[], isWanted: () => Promise<boolean>): Promise<void> => {
    const [canvases, deletedIds] = await Promise.all([repo.listCanvases(), repo.getDeletedNodeIds()]);
    if (await isWanted()) await noticeQueue.receive(observer.observe(devices, canvases, new Set(deletedIds)));
  };

  return {
    ...desktopOnly.remoteAgent,

    /** Which computer the card belongs to, and whether it can be asked now. Cheap enough to be asked every second. */
    card: (canvasId: string, nodeId: string): Promise<CardResolution> => agents.card(canvasId, nodeId),

    /** The computers that are online. None while another account is on screen. */
    devices: async (): Promise<readonly RemoteDevice[]> => {
      const userId = await account.userId();
      const isWanted = async (): Promise<boolean> =>
        userId !== null && canOpenNotices() && (await account.userId()) === userId;
      const devices = await agents.devices(maxAgeMs);
      if (!(await isWanted())) return [];
      void attemptAction("发送远程通知", () => announceEnds(devices, isWanted));
      return devices;
    },

    /** How the newest commands of a computer stand, the newest first. Only the awaited one comes with its result. */
    commands: (deviceId: string, awaitedId?: string): Promise<readonly CommandState[]> =>
      relay.commands(deviceId, awaitedId),

    /** Puts a command into its computer's queue. Sent twice, it is one command. */
    submit: (command: RemoteCommand): Promise<RemoteCommandRow> => relay.submit(command),
  };
};
