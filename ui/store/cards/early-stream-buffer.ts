import { isUnfinishedTurn } from "#engine/store/records/unfinished-turns.ts";
import type { Card } from "../app-state.ts";
import { endedCard, furtherText, type StreamedField, type TurnEnding } from "./stream-text.ts";

interface EarlyStreamEntry extends Record<StreamedField, string> {
  ending: TurnEnding | null;
}

const maxNodes = 128;

/**
 * The latest that the events have told of each turn, for records that come after them: the card of a send that was slow to
 * answer, or those of a canvas that is being loaded. It listens for cards on screen too, whose canvas may be left.
 */
export class EarlyStreamBuffer {
  readonly #entries = new Map<string, EarlyStreamEntry>();

  /** A turn runs on this device, though nothing may be heard of it for long. */
  begin(nodeId: string): void {
    this.#entry(nodeId);
  }

  isRunning(nodeId: string): boolean {
    return this.#entries.get(nodeId)?.ending === null;
  }

  hear(nodeId: string, field: StreamedField, textSoFar: string): void {
    this.#entry(nodeId)[field] = textSoFar;
  }

  end(ending: TurnEnding): void {
    this.#entry(ending.event.nodeId).ending = ending;
  }

  /** The card with all that was heard of it. An ending is needed once: whatever is read from now on knows of it. */
  catchUp(card: Card): Card {
    const entry = this.#entries.get(card.id);
    if (!entry) return card;
    // Another device that starts meanwhile takes the turn for interrupted. What runs here is known better here.
    const grown: Card = isUnfinishedTurn(card)
      ? { ...withHeardTexts(card, entry), status: "streaming", error: null }
      : card;
    if (!entry.ending) return grown;
    this.#entries.delete(card.id);
    return endedCard(grown, entry.ending);
  }

  /** For cards that were deleted. */
  forget(nodeIds: Iterable<string>): void {
    for (const nodeId of nodeIds) this.#entries.delete(nodeId);
  }

  #entry(nodeId: string): EarlyStreamEntry {
    const known = this.#entries.get(nodeId);
    if (known) return known;
    const [oldestId] = this.#entries.keys();
    if (oldestId !== undefined && this.#entries.size >= maxNodes) this.#entries.delete(oldestId);
    const entry = { assistantMessage: "", reasoningMessage: "", ending: null };
    this.#entries.set(nodeId, entry);
    return entry;
  }
}

const withHeardTexts = (card: Card, heard: EarlyStreamEntry): Card => ({
  ...card,
  assistantMessage: furtherText(card.assistantMessage, heard.assistantMessage),
  reasoningMessage: furtherText(card.reasoningMessage, heard.reasoningMessage),
});
