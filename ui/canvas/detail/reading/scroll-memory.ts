import type { pageStorage } from "#engine/shared/page-storage.ts";

/** A place in what the panel shows, by which it is found again after a start. */
export interface Place {
  /** From the top of it all. It leads astray as long as the earlier turns have not their full height. */
  readonly offset: number;
  /** From the top of one card's block, which goes before. */
  readonly within?: { readonly cardId: string; readonly offset: number };
}

const offsetKey = (cardId: string): string => `mossferry.detailScroll.${cardId}`;
/** The card in whose block that offset lies, and how far below its beginning. */
const withinKey = (cardId: string): string => `mossferry.detailScrollWithin.${cardId}`;
const detachedKey = (cardId: string): string => `mossferry.detailScrollDetached.${cardId}`;
/** The ids of the cards that have one of these keys, the one read last at the end. */
const rememberedKey = "mossferry.detailScrollCards";

export const maxRememberedCards = 500;

/** Where the reader left each card, and which cards' answers the view is not to follow. */
export class ScrollMemory {
  readonly #storage: typeof pageStorage;
  /** Lasts as long as the page. Only a running answer's detachment is stored besides. */
  readonly #detached = new Set<string>();
  #newestCardId: string | null = null;

  constructor(storage: typeof pageStorage) {
    this.#storage = storage;
  }

  placeOf(cardId: string): Place | null {
    const offset = this.#storage.getItem(offsetKey(cardId));
    if (!offset || !isOffset(Number(offset))) return null;
    const [blockId, below] = this.#storage.getItem(withinKey(cardId))?.split(" ") ?? [];
    const within = blockId && Number.isFinite(Number(below)) ? { cardId: blockId, offset: Number(below) } : undefined;
    return { offset: Number(offset), ...(within && { within }) };
  }

  savePlace(cardId: string, { offset, within }: Place): void {
    if (!isOffset(offset)) return;
    this.#store(cardId, offsetKey(cardId), String(offset));
    if (within) this.#storage.setItem(withinKey(cardId), `${within.cardId} ${within.offset}`);
    else this.#storage.removeItem(withinKey(cardId));
  }

  isDetached(cardId: string): boolean {
    return this.#detached.has(cardId) || this.#storage.getItem(detachedKey(cardId)) === "1";
  }

  detach(cardId: string, isStreaming: boolean): void {
    this.#detached.add(cardId);
    if (isStreaming) this.#store(cardId, detachedKey(cardId), "1");
  }

  attach(cardId: string): void {
    this.#detached.delete(cardId);
    this.#storage.removeItem(detachedKey(cardId));
  }

  #store(cardId: string, key: string, value: string): void {
    // Every scroll event comes by here, and nearly always for the same card.
    if (cardId !== this.#newestCardId) this.#makeRoomFor(cardId);
    this.#storage.setItem(key, value);
  }

  #makeRoomFor(cardId: string): void {
    this.#newestCardId = cardId;
    const others = this.#storage.getItem(rememberedKey)?.split(" ") ?? [];
    const cardIds = [...others.filter((id) => id !== cardId), cardId];
    for (const id of cardIds.slice(0, -maxRememberedCards)) {
      this.#storage.removeItem(offsetKey(id));
      this.#storage.removeItem(withinKey(id));
      this.#storage.removeItem(detachedKey(id));
    }
    this.#storage.setItem(rememberedKey, cardIds.slice(-maxRememberedCards).join(" "));
  }
}

const isOffset = (value: number): boolean => Number.isFinite(value) && value >= 0;
