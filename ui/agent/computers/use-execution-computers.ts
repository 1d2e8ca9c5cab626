import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { isAgentReady, isDeviceOnline, resolveRemoteCard } from "#engine/remote/devices/resolve-card.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { every } from "#ui/shared/requests/start-polling.ts";
import { usePolling } from "#ui/shared/requests/use-polling.ts";
import { appStore, setClaudeComputer, setCodexComputer, useAppStore } from "#ui/store/app-store.ts";
import { withEntry } from "#ui/store/immutable-updates.ts";
import { adoptRemoteQueuedTurns } from "#ui/store/streaming/remote-turns.ts";
import { type ComputerPreparation, usePrepareComputer } from "../requests/use-prepare-computer.ts";
import { withSteadyHeartbeat } from "./steady-heartbeat.ts";
import { useReading } from "./use-reading.ts";

/** The computers that an agent could work on, and the one that was chosen for a new session. */
export interface ComputerSelection extends ComputerPreparation {
  /** It is not known yet which computers there are. */
  readonly loading: boolean;
  /** Those that are online. */
  readonly devices: readonly RemoteDevice[];
  /** The chosen one, while it is online. */
  readonly device: RemoteDevice | null;
  /** Also that of a computer which has gone offline; empty when none is chosen. */
  readonly selectedId: string;
  /** An empty id chooses none. */
  readonly select: (deviceId: string) => void;
  /** Where a new session on the chosen computer begins; empty when that is still to be chosen. */
  readonly directory: string;
  readonly setDirectory: (path: string) => void;
}

/** What the last look at the computers has brought. */
interface Reading {
  readonly engine: AgentEngine;
  readonly devices: readonly RemoteDevice[];
  readonly error: string | null;
}

const none: readonly RemoteDevice[] = [];

/** `fast` while the open canvas runs on the chosen computer, whose turns it then follows. */
export const useExecutionComputers = (
  enabled: boolean,
  engine: AgentEngine = "codex",
  fast = false,
): ComputerSelection => {
  const choice = useAppStore((state) => (engine === "codex" ? state.codexComputer : state.claudeComputer));
  const selectedId = choice === "local" || choice === "remote" ? "" : choice;
  const [reading, keepReading] = useReading<Reading>();
  const place = `${engine}/${selectedId}`;
  const chosenDirectory = useAppStore(({ chosenDirectories }) => chosenDirectories.get(place));

  usePolling(enabled ? `${place}/${fast}` : null, {
    read: () => api.remoteAgent.devices(),
    onResult: (all) => {
      const offered = all.filter(
        (device) => isDeviceOnline(device) && (engine === "codex" || device.snapshot.claudeCode),
      );
      keepReading((last) => {
        const known = new Map(last?.devices.map((device) => [device.id, device]));
        const devices = offered.map((device) => withSteadyHeartbeat(device, known.get(device.id)));
        return { engine, devices, error: null };
      });
      if (fast && selectedId) followOpenCanvas(all, selectedId);
    },
    onFailure: (error) => keepReading(() => ({ engine, devices: none, error: messageOf(error) })),
    pauseMs: every(fast ? 750 : 5_000),
  });

  const isKnown = reading?.engine === engine;
  const devices = isKnown ? reading.devices : none;
  const device = devices.find(({ id }) => id === selectedId) ?? null;
  const preparation = usePrepareComputer(device, engine);
  // Who gave up waiting may have signed in at the computer since.
  const preparationError = device && isAgentReady(device, engine) ? null : preparation.error;
  return {
    ...preparation,
    error: preparationError ?? (isKnown ? reading.error : null),
    loading: !isKnown,
    devices,
    device,
    selectedId,
    select: (deviceId) => (engine === "codex" ? setCodexComputer : setClaudeComputer)(deviceId || "remote"),
    directory: chosenDirectory ?? usualDirectory(device, engine),
    setDirectory: (path) =>
      appStore.setState(({ chosenDirectories }) => ({ chosenDirectories: withEntry(chosenDirectories, place, path) })),
  };
};

const followOpenCanvas = (devices: readonly RemoteDevice[], deviceId: string): void => {
  const { currentCanvasId } = appStore.getState();
  if (currentCanvasId === null) return;
  const { state, device, canvas } = resolveRemoteCard(devices, currentCanvasId, "");
  if (state === "ready" && device?.id === deviceId && canvas) adoptRemoteQueuedTurns(currentCanvasId, canvas.turns);
};

/** What a computer tells of its next start is Codex's. */
const usualDirectory = (device: RemoteDevice | null, engine: AgentEngine): string => {
  const { recentDirectories, start } = device?.snapshot ?? {};
  return recentDirectories?.[engine]?.[0] ?? (engine === "codex" ? start?.directory : undefined) ?? "";
};
