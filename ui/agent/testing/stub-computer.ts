import { vi } from "vitest";
import type { RemoteCommandResult } from "#engine/remote/commands/command-result.ts";
import type { RemoteCommand } from "#engine/remote/commands/envelope.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import type { RemoteCommandRow } from "#engine/remote/relay/command-row.ts";

type Row = Pick<RemoteCommandRow, "id" | "state" | "error" | "result">;

/**
 * Stands in for the user's computers behind `api`. A request is queued first, and at the next look answered with what
 * `answer` returns, or refused with what it throws. Without an answer it stays queued.
 */
export const stubComputer = (answer: (command: RemoteCommand) => RemoteCommandResult | undefined = () => undefined) => {
  const requests: RemoteCommand[] = [];
  let devices: readonly RemoteDevice[] = [];
  let failure: Error | null = null;

  const settle = (command: RemoteCommand): Row => {
    const { id } = command;
    try {
      const result = answer(command);
      return { id, state: result ? "succeeded" : "queued", error: null, result: result ?? {} };
    } catch (error) {
      return { id, state: "failed", error: error instanceof Error ? error.message : null, result: {} };
    }
  };
  const remoteAgent = {
    submit: async (command: RemoteCommand): Promise<Row> => {
      requests.push(command);
      return { id: command.id, state: "queued", error: null, result: {} };
    },
    commands: async (deviceId: string): Promise<readonly Row[]> =>
      requests.filter((command) => command.deviceId === deviceId).map(settle),
    devices: async (): Promise<readonly RemoteDevice[]> => {
      if (failure) throw failure;
      return devices.map((device) => ({ ...device, last_seen: new Date().toISOString() }));
    },
  };
  vi.stubGlobal("api", { remoteAgent });
  return {
    requests,
    remoteAgent,
    /** These are online from now on, and their heartbeats go on. */
    report: (...online: readonly RemoteDevice[]): void => {
      devices = online;
      failure = null;
    },
    fail: (message: string): void => {
      failure = new Error(message);
    },
  };
};
