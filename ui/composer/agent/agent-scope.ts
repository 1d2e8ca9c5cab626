import type { RemoteTarget } from "#engine/remote/controller/agent-execution.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { isDeviceOnline } from "#engine/remote/devices/resolve-card.ts";
import { withSteadyHeartbeat } from "#ui/agent/computers/steady-heartbeat.ts";
import { useReading } from "#ui/agent/computers/use-reading.ts";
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

/**
 * The scope, and whether its computer is online. Whoever gives a device keeps it fresh; while there is none, the last one
 * is looked after here, or that of a message on its way, the `remoteTarget`, which no card names yet.
 */
export const useAgentScope = (
  facts: AgentScopeFacts,
  remoteTarget: RemoteTarget | null = null,
): (AgentScope & { readonly online: boolean }) | null => {
  const [reading, keepReading] = useReading<Reading>();
  const target = remoteTarget && { id: remoteTarget.deviceId, epoch: remoteTarget.epoch };
  const device = facts.device ?? (target && readingOf(target, reading)?.device) ?? null;
  const directory = facts.directory ?? remoteTarget?.directory ?? null;
  const scope = useCarriedOver<AgentScope>((previous) => buildAgentScope({ ...facts, device, directory }, previous));

  const watched: DeviceRun | null = facts.device ? null : (scope?.device ?? target);
  usePolling(facts.enabled && watched ? `${watched.id}/${watched.epoch}` : null, {
    read: () => api.remoteAgent.devices(),
    onResult: (devices) => {
      if (!watched) return;
      const { id, epoch } = watched;
      const found = devices.find((other) => isSameRun(other, watched));
      keepReading((last) => ({ id, epoch, device: found ? withSteadyHeartbeat(found, last?.device) : null }));
    },
    pauseMs: every(5_000),
  });

  if (!scope) return null;
  const current = facts.device ? null : readingOf(scope.device, reading);
  const newest = current?.device ?? scope.device;
  return { ...scope, device: newest, online: current?.device !== null && isDeviceOnline(newest) };
};

type DeviceRun = Pick<RemoteDevice, "id" | "epoch">;

/** What was last heard of a computer; without a device, that it is not online. */
interface Reading extends DeviceRun {
  readonly device: RemoteDevice | null;
}

const readingOf = (run: DeviceRun, reading: Reading | null): Reading | null =>
  reading && isSameRun(reading, run) ? reading : null;

const isSameRun = (one: DeviceRun, other: DeviceRun): boolean => one.id === other.id && one.epoch === other.epoch;
