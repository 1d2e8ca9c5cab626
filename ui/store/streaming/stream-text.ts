import type { NodeDoneEvent, NodeErrorEvent } from "#engine/shared/event-hub.ts";
import type { Card } from "../app-state.ts";

/** The two texts of a card that come in pieces. */
export type StreamedField = "assistantMessage" | "reasoningMessage";

export type StreamedTexts = Pick<Card, StreamedField>;

export type TurnEnding =
  { readonly kind: "done"; readonly event: NodeDoneEvent } | { readonly kind: "error"; readonly event: NodeErrorEvent };

/** The engine saves a running answer only now and then: its text wins when it is further on, or final. */
export const mergeStreamText = (local: string, engine: string, isFinal: boolean): string =>
  engine !== "" && (isFinal || engine.startsWith(local)) ? engine : local;

/**
 * The text, and what lies past its end in all that was heard. The events of a fast model lag behind the saved text, so
 * it may hold much of that already. Those of a turn that ran while another account was on screen begin in its middle.
 */
export const appendWithOverlap = (text: string, heard: string): string => {
  if (text.includes(heard)) return text;
  let overlap = Math.min(text.length, heard.length);
  while (text.slice(text.length - overlap) !== heard.slice(0, overlap)) overlap -= 1;
  return overlap === text.length ? heard : text + heard.slice(overlap);
};

/** The card on screen meets the engine's record of it, which may have been read before the latest events. */
export const mergeStreamingNode = (local: Card, engine: Card): Card => {
  const isRunning = engine.status === "streaming";
  if (isRunning && local.status !== "streaming") return local;
  const unlisted = local.attachments.filter(({ id }) => !engine.attachments.some((listed) => listed.id === id));
  return {
    ...engine,
    ...mergeTexts(local, engine, !isRunning),
    attachments: isRunning ? [...engine.attachments, ...unlisted] : engine.attachments,
    thinkingEnabled: local.thinkingEnabled || engine.thinkingEnabled,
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
