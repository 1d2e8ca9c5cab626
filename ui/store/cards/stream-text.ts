import type { NodeDoneEvent, NodeErrorEvent } from "#engine/shared/event-hub.ts";
import { withoutUploadedFiles } from "#engine/store/records/uploaded-files-marker.ts";
import type { Card } from "../app-state.ts";

/** The two texts of a card that come in pieces. */
export type StreamedField = "assistantMessage" | "reasoningMessage";

export type StreamedTexts = Pick<Card, StreamedField>;

export type TurnEnding =
  { readonly kind: "done"; readonly event: NodeDoneEvent } | { readonly kind: "error"; readonly event: NodeErrorEvent };

/**
 * Of two beginnings of one text, the one that is further on. The engine saves a running answer only now and then, and
 * its events lag behind a fast model: either may be ahead.
 */
export const furtherText = (shown: string, other: string): string => (other.length > shown.length ? other : shown);

/** A final text wins, unless it is empty; a running one when it carries on what is shown. */
const mergeStreamText = (local: string, engine: string, isFinal: boolean): string =>
  engine !== "" && (isFinal || engine.startsWith(local)) ? engine : local;

/**
 * The card on screen meets the engine's record of it, which may have been read before the latest events. Of an agent the
 * record says nothing.
 */
export const mergeStreamingNode = (local: Card, engine: Card): Card => {
  const isRunning = engine.status === "streaming";
  if (isRunning && local.status !== "streaming") return local;
  const unlisted = local.attachments.filter(({ id }) => !engine.attachments.some((listed) => listed.id === id));
  return {
    ...engine,
    ...mergeTexts(local, engine, !isRunning),
    attachments: isRunning
      ? withoutUploadedFiles([...engine.attachments, ...unlisted], engine.userMessage)
      : engine.attachments,
    thinkingEnabled: local.thinkingEnabled || engine.thinkingEnabled,
    ...(local.agent && { agent: engine.agent ?? local.agent }),
    ...(local.delivery && { delivery: local.delivery }),
  };
};

export const endedCard = (card: Card, { kind, event }: TurnEnding): Card => {
  const ended = { ...card, ...mergeTexts(card, event, true) };
  if (kind === "done") return { ...ended, status: "done", error: null, usage: event.usage, sources: event.sources };
  return event.cancelled
    ? { ...ended, status: "cancelled", error: null }
    : { ...ended, status: "error", error: event.message };
};

const mergeTexts = (local: StreamedTexts, engine: StreamedTexts, isFinal: boolean): StreamedTexts => ({
  assistantMessage: mergeStreamText(local.assistantMessage, engine.assistantMessage, isFinal),
  reasoningMessage: mergeStreamText(local.reasoningMessage, engine.reasoningMessage, isFinal),
});
