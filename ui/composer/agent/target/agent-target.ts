import { createStore, useStore } from "zustand";
import type { AgentEngine, RemoteSettings } from "#engine/remote/commands/envelope.ts";
import type {
  CardResolution,
  PendingInput,
  RemoteCanvas,
  RemoteDevice,
} from "#engine/remote/devices/device-records.ts";
import type { ComputerSelection } from "#ui/agent/computers/use-execution-computers.ts";
import type { AgentScope } from "../agent-scope.ts";

/** Where the next message to an agent goes, and whether that can take it. Its parts keep their identity while they say the same. */
export interface AgentTarget {
  readonly engine: AgentEngine;
  /** The canvas has no card yet. Otherwise the message goes on with the session of the selected one. */
  readonly newSession: boolean;
  /** Whether the phone has a network. */
  readonly online: boolean;
  /** Whether the agent could take a message now, as far as the phone knows. */
  readonly ready: boolean;
  /** The chosen one for a new session, else that of the card. Without its heartbeat and its work, which change all the time. */
  readonly device: RemoteDevice | null;
  /** On that computer; empty while it is not known, or not chosen yet. */
  readonly directory: string;
  /** The session's canvas as its computer reports it, without the cards. */
  readonly canvas: Omit<RemoteCanvas, "turns"> | null;
  /** How the session of the canvas runs, as far as its computer has ever told. */
  readonly settings: RemoteSettings | null;
  /** What is known of the selected card's computer; null before the first answer. */
  readonly state: CardResolution["state"] | null;
  /** Why nothing can be known of it. As thrown; it is shown through `translateError`. */
  readonly error: string | null;
  /** What waits on the computer for the selected card's turn. */
  readonly waiting: readonly PendingInput[];
  /** Where questions about files and the like go. */
  readonly scope: (AgentScope & { readonly online: boolean }) | null;
}

interface AgentTargetState {
  readonly target: AgentTarget | null;
  /** For the choice of a computer, as long as there is one. */
  readonly computer: ComputerSelection | null;
}

/** Written by `FollowAgentTarget` alone. */
export const agentTargetStore = createStore<AgentTargetState>(() => ({ target: null, computer: null }));

export const useAgentTarget = <Selected>(selector: (state: AgentTargetState) => Selected): Selected =>
  useStore(agentTargetStore, selector);

/** There is no computer to speak to: none was chosen, it is offline, or this phone is. */
export const isOutOfReach = ({ target }: AgentTargetState): boolean =>
  target === null || !target.online || (target.newSession ? target.device === null : target.state === "offline");

export const resetAgentTarget = (): void => agentTargetStore.setState(agentTargetStore.getInitialState(), true);
