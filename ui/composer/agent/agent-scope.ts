import { useState } from "react";
import type { RemoteTarget } from "#engine/remote/controller/agent-execution.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { isDeviceOnline } from "#engine/remote/devices/resolve-card.ts";
import { shareDevices } from "#ui/agent/computers/share-devices.ts";
import { every } from "#ui/shared/requests/start-polling.ts";
import { usePolling } from "#ui/shared/requests/use-polling.ts";
import { useCarriedOver } from "./use-carried-over.ts";

/** Where the requests of an agent's composer go. */
export interface AgentScope {
  /** What the composer is about, such as the canvas. */
  readonly scope: string;
  readonly device: RemoteDevice;
  readonly directory: string | null;
  /** The computer has the session already. */
  readonly existingSession: boolean;
}

/** What is known at this moment. */
export interface AgentScopeFacts extends Omit<AgentScope, "device"> {
  readonly enabled: boolean;
  readonly device: RemoteDevice | null;
}

/** While nothing is known of the computer, such as between two cards, the scope stays as it was. */
export const buildAgentScope = (
  { enabled, scope, device, directory, existingSession }: AgentScopeFacts,
  previous: AgentScope | null,
): AgentScope | null => {
  if (!enabled) return null;
  const last = previous?.scope === scope ? previous : null;
  if (!device) return last;
  const before = last && isSameRun(last.device, device) ? last : null;
  return {
    scope,
    device,
    directory: directory ?? before?.directory ?? null,
    existingSession: existingSession || (directory === null && before?.existingSession === true),
  };
};

/** The scope, with its computer as last read. `remoteTarget` is that of a message on its way, which no card names yet. */
export const useAgentScope = (
  facts: AgentScopeFacts,
  remoteTarget: RemoteTarget | null = null,
): (AgentScope & { readonly online: boolean }) | null => {
  const { enabled } = facts;
  const [reading, setReading] = useState<{ readonly run: DeviceRun; readonly device: RemoteDevice | null } | null>(
    null,
  );
  const target = remoteTarget && { id: remoteTarget.deviceId, epoch: remoteTarget.epoch };
  const device =
    facts.device ?? (target && reading?.device && isSameRun(reading.device, target) ? reading.device : null);
  const directory = facts.directory ?? remoteTarget?.directory ?? null;
  const scope = useCarriedOver<AgentScope>((previous) => buildAgentScope({ ...facts, device, directory }, previous));

  const watched: DeviceRun | null = scope?.device ?? target;
  usePolling(enabled && watched ? `${watched.id}/${watched.epoch}` : null, {
    read: () => api.remoteAgent.devices(),
    onResult: (devices) => {
      if (!watched) return;
      const found = devices.filter((other) => isSameRun(other, watched));
      setReading((last) => {
        const [shared = null] = shareDevices(last?.device ? [last.device] : [], found);
        const isSame = last && isSameRun(last.run, watched) && last.device === shared;
        return isSame ? last : { run: { id: watched.id, epoch: watched.epoch }, device: shared };
      });
    },
    pauseMs: every(5_000),
  });

  if (!scope) return null;
  const current = reading && isSameRun(reading.run, scope.device) ? reading : null;
  const newest = current?.device ?? scope.device;
  return { ...scope, device: newest, online: (!current || current.device !== null) && isDeviceOnline(newest) };
};

type DeviceRun = Pick<RemoteDevice, "id" | "epoch">;

const isSameRun = (one: DeviceRun, other: DeviceRun): boolean => one.id === other.id && one.epoch === other.epoch;
