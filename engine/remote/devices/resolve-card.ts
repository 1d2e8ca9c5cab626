import { compareCodeUnits } from "#engine/shared/text-order.ts";
import type { AgentEngine } from "../commands/envelope.ts";
import { type CardResolution, deviceFreshnessMs, type RemoteCanvas, type RemoteDevice } from "./device-records.ts";

/** A heartbeat may also lie a little ahead: how far the clocks of phone and backend differ is known to a second or so. */
export const isDeviceOnline = (device: RemoteDevice, now: number = Date.now()): boolean => {
  const age = now - Date.parse(device.last_seen);
  return device.enabled && age >= -deviceFreshnessMs && age < deviceFreshnessMs;
};

/** Whether the agent is connected there and can work. */
export const isAgentReady = ({ snapshot }: RemoteDevice, engine: AgentEngine = "codex"): boolean =>
  (engine === "codex" ? snapshot.ready : snapshot.claudeCode?.available) === true;

/**
 * Which online computer a card belongs to. An empty card id asks for the owner of the canvas.
 *
 * Several apps can run on one computer, and then the one at work owns the card. Between several computers there is no
 * guessing: the wrong one would change the wrong files.
 */
export const resolveRemoteCard = (
  devices: readonly RemoteDevice[],
  canvasId: string,
  nodeId: string,
  now: number = Date.now(),
): CardResolution => {
  const online = devices.filter((device) => isDeviceOnline(device, now));
  const owners = possibleOwners(online, canvasId, nodeId);
  if (owners.length === 0) return { state: "offline", device: null, canvas: null };
  const owner = owners.length === 1 ? owners[0] : chooseApp(owners, nodeId);
  if (!owner) return { state: "ambiguous", device: null, canvas: null };
  return { state: isEngineReady(owner) ? "ready" : "unavailable", device: owner.device, canvas: owner.canvas };
};

interface Owner {
  readonly device: RemoteDevice;
  readonly canvas: RemoteCanvas;
}

const possibleOwners = (devices: readonly RemoteDevice[], canvasId: string, nodeId: string): readonly Owner[] => {
  const candidates = devices.flatMap((device) => {
    const canvas = device.snapshot.canvases.find(({ id }) => id === canvasId);
    return canvas ? [{ device, canvas }] : [];
  });
  const holders = candidates.filter(
    ({ canvas }) => canvas.turns.some(({ id }) => id === nodeId) || canvas.activeNodeIds?.includes(nodeId),
  );
  // On one computer, an app at work on the canvas counts even if it does not know the card yet.
  const busy = isOneComputer(candidates) ? candidates.filter(isBusy) : [];
  if (busy.length > 0) return [...new Set([...holders, ...busy])];
  return holders.length > 0 ? holders : candidates;
};

/** The app that owns the card, of several that could; undefined when they cannot be told apart. */
const chooseApp = (owners: readonly Owner[], nodeId: string): Owner | undefined => {
  const engines = new Set(owners.map(({ canvas }) => canvas.engine ?? "codex"));
  if (!isOneComputer(owners) || engines.size > 1) return undefined;
  const running = owners.filter(({ canvas }) => canvas.activeNodeIds?.includes(nodeId));
  const working = running.length > 0 ? running : owners.filter(isBusy);
  if (working.length > 0) return working.length === 1 ? working[0] : undefined;
  return owners.some(mayBeBusy) ? undefined : owners.toSorted(compareIdleApps)[0];
};

const isOneComputer = (owners: readonly Owner[]): boolean => {
  const machineId = owners[0]?.device.snapshot.machineId;
  return Boolean(machineId) && owners.every(({ device }) => device.snapshot.machineId === machineId);
};

const isBusy = ({ canvas }: Owner): boolean => (canvas.activeNodeIds ?? []).length > 0;

/** An older app, which does not tell what it runs. */
const mayBeBusy = ({ canvas }: Owner): boolean =>
  !canvas.activeNodeIds && canvas.turns.some(({ status }) => status === "streaming");

const isEngineReady = ({ device, canvas }: Owner): boolean => isAgentReady(device, canvas.engine);

/** Ready ones first, then the installed app before a development build. */
const compareIdleApps = (first: Owner, second: Owner): number =>
  Number(isEngineReady(second)) - Number(isEngineReady(first)) ||
  Number(isInstalled(second)) - Number(isInstalled(first)) ||
  compareCodeUnits(first.device.id, second.device.id);

const isInstalled = ({ device }: Owner): boolean => device.snapshot.instance?.profile === "release";
