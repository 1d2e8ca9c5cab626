import type { Card, CardDelivery } from "../app-state.ts";
import { mergeStreamingNode } from "./stream-text.ts";

interface UnlistedCard {
  readonly card: Card;
  readonly keptUntil: number;
}

/** By then sync has brought a card that its computer confirmed while nobody looked at its canvas, or it is gone. */
const confirmedCardMs = 70_000;

/**
 * The cards of this session that the engine's lists lack or lag behind on: messages on their way to a computer, and what
 * computers work on, until sync brings the end of it.
 */
export class UnlistedCards {
  readonly #cards = new Map<string, UnlistedCard>();
  /** Of the cards that the engine has come to list. It does not know how they got to their computer. */
  readonly #deliveries = new Map<string, CardDelivery>();

  /** Whether the engine must say which of its cards were deleted, so that none of them is kept here. */
  get isEmpty(): boolean {
    return this.#cards.size === 0;
  }

  get(nodeId: string): Card | undefined {
    return this.#cards.get(nodeId)?.card;
  }

  /** A card that has been on screen, or stands for a message on its way, stays until the engine lists it. */
  set(card: Card, isOnScreen: boolean): void {
    const isConfirmed = card.delivery === undefined || card.delivery.state === "sent";
    const keptUntil = isOnScreen || !isConfirmed ? Number.POSITIVE_INFINITY : Date.now() + confirmedCardMs;
    const before = this.#cards.get(card.id)?.keptUntil ?? 0;
    this.#cards.set(card.id, { card, keptUntil: Math.max(before, keptUntil) });
  }

  forget(nodeIds: Iterable<string>): void {
    for (const nodeId of nodeIds) {
      this.#cards.delete(nodeId);
      this.#deliveries.delete(nodeId);
    }
  }

  forgetCanvas(canvasId: string): void {
    this.forget([...this.#cards.values()].flatMap(({ card }) => (card.canvasId === canvasId ? card.id : [])));
  }

  /** The cards on screen, which are about to leave it or to meet the engine's list, have grown since they were kept. */
  update(shown: ReadonlyMap<string, Card>): void {
    for (const nodeId of this.#cards.keys()) {
      const card = shown.get(nodeId);
      if (card) this.set(card, true);
    }
  }

  /** The engine's list of a canvas that is about to be shown, with all that it lacks. */
  complete(canvasId: string, listed: readonly Card[]): readonly Card[] {
    const cards = listed.map((card) => this.#withKnown(card));
    const ids = new Set<string | null>([null, ...cards.map(({ id }) => id)]);
    for (const { card, keptUntil } of this.#cards.values()) {
      if (card.canvasId !== canvasId || keptUntil <= Date.now() || ids.has(card.id) || !ids.has(card.parentId))
        continue;
      this.set(card, true);
      ids.add(card.id);
      cards.push(card);
    }
    return cards;
  }

  #withKnown(listed: Card): Card {
    const card = this.get(listed.id);
    if (card?.delivery) this.#deliveries.set(listed.id, card.delivery);
    if (listed.status !== "streaming") this.#cards.delete(listed.id);
    const delivery = this.#deliveries.get(listed.id);
    if (!card) return delivery ? { ...listed, delivery } : listed;
    // It may have been moved before the engine knew of it.
    const place = { position: listed.position ?? card.position, size: listed.size ?? card.size };
    return { ...mergeStreamingNode(card, listed), ...place, ...(delivery && { delivery }) };
  }

  /** With those of other canvases, to find out what lies below a card. */
  values(): readonly Card[] {
    return [...this.#cards.values()].map(({ card }) => card);
  }
}
