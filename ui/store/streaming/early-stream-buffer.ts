import type { Card } from "../app-state.ts";
import { appendWithOverlap, endedCard, type StreamedField, type TurnEnding } from "./stream-text.ts";

interface EarlyStreamEntry extends Record<StreamedField, string> {
  ending: TurnEnding | null;
}

const maxNodes = 128;

/**
 * All that the events have told of each turn, for records that come after them: the card of a send that was slow to
 * answer, or those of a canvas that is being loaded. It listens for cards on screen too, whose canvas may be left.
 */
export class EarlyStreamBuffer {
  readonly #entries = new Map<string, EarlyStreamEntry>();

  /** Gives all that was heard of this text so far. */
  append(nodeId: string, field: StreamedField, chunk: string): string {
    const entry = this.#entry(nodeId);
    entry[field] += chunk;
    return entry[field];
  }

  end(ending: TurnEnding): void {
    this.#entry(ending.event.nodeId).ending = ending;
  }

  /** The card with all that was heard of it. An ending is needed once: whatever is read from now on knows of it. */
  catchUp(card: Card): Card {
    const entry = this.#entries.get(card.id);
    if (!entry) return card;
    const grown = card.status === "streaming" ? withHeardTexts(card, entry) : card;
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
  assistantMessage: appendWithOverlap(card.assistantMessage, heard.assistantMessage),
  reasoningMessage: appendWithOverlap(card.reasoningMessage, heard.reasoningMessage),
});
