import { useEffect } from "react";
import type { CardResolution, RemoteCanvas } from "#engine/remote/devices/device-records.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { startPolling } from "#ui/shared/requests/start-polling.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { adoptRemoteQueuedTurns } from "#ui/store/streaming/remote-turns.ts";
import { withSteadyHeartbeat } from "./steady-heartbeat.ts";
import { useReading } from "./use-reading.ts";

/** Which computer the selected card belongs to, as far as that is known. */
export interface RemoteCardStatus {
  /** The canvas and the card that it is about. */
  readonly key: string;
  readonly canvasId: string | null;
  readonly card: CardResolution | null;
  /** As thrown; it is shown through `translateError`. */
  readonly error: string | null;
  /** What to show meanwhile: until the card's own owner is known, the last ready one of its canvas. */
  readonly displayCard: CardResolution | null;
}

type Reading = Omit<RemoteCardStatus, "displayCard">;

const restingMs = 5_000;
const runningMs = 750;

/** Follows the card's computer, and takes over into the store what that reports of the canvas. */
export const useRemoteCard = (
  enabled: boolean,
  canvasId: string | null,
  nodeId: string | null,
  fast = false,
): RemoteCardStatus => {
  const key = `${canvasId ?? ""}/${nodeId ?? ""}`;
  const isStreaming = useAppStore(
    ({ currentCanvasId, nodes }) =>
      currentCanvasId === canvasId && nodeId !== null && nodes.get(nodeId)?.status === "streaming",
  );
  const [last, keepReading] = useReading<Reading>();

  useEffect(() => {
    // No computer knows a card yet whose message is still on its way.
    if (!enabled || canvasId === null || nodeId === null || nodeId.startsWith("delivery:")) return undefined;
    let periodMs = restingMs;
    return startPolling({
      read: () => api.remoteAgent.card(canvasId, nodeId),
      onResult: (card) => {
        const turns = card.canvas?.turns ?? [];
        periodMs = fast || isStreaming || (card.canvas && isAtWork(card.canvas)) ? runningMs : restingMs;
        keepReading((previous) => {
          const device = card.device && withSteadyHeartbeat(card.device, previous?.card?.device);
          return { key, canvasId, card: { ...card, device }, error: null };
        });
        if (card.canvas) adoptRemoteQueuedTurns(canvasId, turns);
      },
      onFailure: (error) => keepReading(() => ({ key, canvasId, card: null, error: messageOf(error) })),
      pauseMs: (tookMs) => periodMs - tookMs,
    });
  }, [enabled, canvasId, nodeId, key, fast, isStreaming, keepReading]);

  const current = enabled && last?.key === key ? last : { key, canvasId, card: null, error: null };
  return { ...current, displayCard: chooseDisplayCard(enabled, canvasId, current, last) };
};

/** A turn runs, or is about to: the message for it waits. After a stop, Claude Code keeps what waits until it is told to go on. */
const isAtWork = ({ engine, turns }: RemoteCanvas): boolean =>
  turns.some(({ status, pendingInputs = [] }) => {
    const goesOn = status === "done" || engine !== "claude-code";
    return status === "streaming" || (goesOn && pendingInputs.some((input) => input.status !== "failed"));
  });

/** After a failure nothing is shown; while another card of the canvas is looked up, its last ready owner still is. */
const chooseDisplayCard = (
  enabled: boolean,
  canvasId: string | null,
  current: Pick<RemoteCardStatus, "card" | "error">,
  last: Pick<RemoteCardStatus, "canvasId" | "card"> | null,
): CardResolution | null => {
  if (!enabled || canvasId === null) return null;
  if (current.card || current.error !== null) return current.card;
  return last?.canvasId === canvasId && last.card?.state === "ready" ? last.card : null;
};
