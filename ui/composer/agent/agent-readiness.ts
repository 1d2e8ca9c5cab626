import { useSyncExternalStore } from "react";
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import type { CardResolution, RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { isAgentReady, isDeviceOnline } from "#engine/remote/devices/resolve-card.ts";

interface AgentTarget {
  readonly engine: AgentEngine;
  readonly networkOnline: boolean;
  readonly newSession: boolean;
  /** Chosen for a new session. */
  readonly device: RemoteDevice | null;
  /** Found for the card with which a session goes on. */
  readonly card: CardResolution | null;
}

/** Whether the agent could take a message now, as far as the phone knows. */
export const canSendToRemoteAgent = (
  { engine, networkOnline, newSession, device: chosen, card }: AgentTarget,
  now: number = Date.now(),
): boolean => {
  const device = newSession ? chosen : card?.device;
  if (!networkOnline || !device || !isDeviceOnline(device, now)) return false;
  if (newSession ? !device.snapshot.canStart : card?.state !== "ready") return false;
  return isAgentReady(device, engine);
};

/** Whether the phone has a network. */
export const useOnline = (): boolean => useSyncExternalStore(subscribeToNetwork, () => navigator.onLine);

const subscribeToNetwork = (onChange: () => void): (() => void) => {
  const listening = new AbortController();
  for (const name of ["online", "offline"]) window.addEventListener(name, onChange, { signal: listening.signal });
  return () => listening.abort();
};
