import { useEffect, useLayoutEffect } from "react";
import type { AgentEngine, RemoteSettings } from "#engine/remote/commands/envelope.ts";
import type { CardResolution, RemoteCanvas, RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { useExecutionComputers } from "#ui/agent/computers/use-execution-computers.ts";
import { useRemoteCard } from "#ui/agent/computers/use-remote-card.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { isPlaceholder } from "#ui/store/sending/sent-card.ts";
import { selectedCard } from "../draft/canvas-facts.ts";
import { isVoiceLive, useVoiceStore } from "../draft/voice-store.ts";
import { canSendToRemoteAgent, useOnline } from "./agent-readiness.ts";
import { useAgentScope } from "./agent-scope.ts";
import { returnLostInputs } from "./live-input/lost-inputs.ts";
import { type AgentTarget, agentTargetStore, resetAgentTarget } from "./target/agent-target.ts";
import { useCanvasSessionSettings } from "./use-canvas-session-settings.ts";
import { useCarriedOver } from "./use-carried-over.ts";

interface FollowAgentTargetProps {
  readonly engine: AgentEngine;
  /** Of the session with which a new canvas goes on. Without one, the folder is chosen with the computer. */
  readonly directory?: string | undefined;
}

/**
 * Asks the computers of the open canvas and keeps `agentTargetStore` by what they say. It shows nothing, and stays while
 * the composer is folded or out of sight: through it the answers of agents grow.
 */
export const FollowAgentTarget = ({ engine, directory: sessionDirectory }: FollowAgentTargetProps) => {
  const canvasId = useAppStore(({ currentCanvasId }) => currentCanvasId);
  const nodeId = useAppStore((state) => selectedCard(state)?.id ?? null);
  const delivery = useAppStore((state) => selectedCard(state)?.delivery);
  const parentOfPlaceholder = useAppStore((state) => {
    const card = selectedCard(state);
    return card && isPlaceholder(card) ? card.parentId : null;
  });
  const choice = useAppStore((state) => (engine === "codex" ? state.codexComputer : state.claudeComputer));
  const online = useOnline();

  // What is said becomes cards within moments.
  const isTalking = useVoiceStore(isVoiceLive);
  // A conversation without a card began on an empty canvas, and puts its own first card there.
  const newSession = useAppStore(({ nodes }) => nodes.size === 0) || (isTalking && nodeId === null);

  const computer = useExecutionComputers(newSession, engine, isTalking);
  const own = useRemoteCard(!newSession, canvasId, nodeId, isTalking);
  // Until the computer has made a card of the message, the one that it answers tells the same.
  const parent = useRemoteCard(parentOfPlaceholder !== null, canvasId, parentOfPlaceholder);
  const owner = own.displayCard ?? parent.displayCard;

  const device = newSession ? computer.device : (owner?.device ?? null);
  const canvas = newSession ? null : (owner?.canvas ?? null);
  const directory = newSession ? (sessionDirectory ?? computer.directory) : canvas?.directory;
  const scope = useAgentScope(
    {
      scope: `${canvasId ?? ""}/${choice}`,
      enabled: true,
      device,
      directory: directory || null,
      existingSession: canvas !== null,
    },
    delivery?.remoteTarget,
  );
  const settings = useCanvasSessionSettings(canvasId, canvas && settingsOf(canvas));

  const target = useCarriedOver<AgentTarget>(() => ({
    engine,
    newSession,
    online,
    ready: canSendToRemoteAgent({ engine, networkOnline: online, newSession, device: computer.device, card: own.card }),
    device: device && withoutWork(device),
    directory: directory ?? "",
    canvas: canvas && withoutTurns(canvas),
    settings,
    state: newSession ? null : (own.card?.state ?? null),
    error: newSession ? null : own.error,
    waiting: waitingFor(own.card, nodeId),
    scope: scope && { ...scope, device: withoutWork(scope.device) },
  }));
  const reported = own.card;
  useEffect(() => {
    if (reported?.device && reported.canvas) returnLostInputs(reported.device, reported.canvas);
  }, [reported]);
  const offered = newSession ? computer : null;
  useLayoutEffect(() => agentTargetStore.setState({ target, computer: offered }));
  useLayoutEffect(() => resetAgentTarget, []);
  return null;
};

/** What was chosen on the computer for the next turn holds here too. */
const settingsOf = ({ settings, pendingSettings }: RemoteCanvas): RemoteSettings => ({
  ...settings,
  ...Object.fromEntries(Object.entries(pendingSettings ?? {}).filter(([, value]) => value !== undefined)),
});

/** What the composer has no use for, and what would render it all the time. */
const withoutWork = (device: RemoteDevice): RemoteDevice => ({
  ...device,
  last_seen: "",
  snapshot: { ...device.snapshot, canvases: [], questions: undefined, deliveries: undefined },
});

const withoutTurns = ({ turns: _, ...canvas }: RemoteCanvas): AgentTarget["canvas"] => canvas;

const waitingFor = (card: CardResolution | null, nodeId: string | null): AgentTarget["waiting"] =>
  card?.canvas?.turns.find(({ id }) => id === nodeId)?.pendingInputs ?? [];
