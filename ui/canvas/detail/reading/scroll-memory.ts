import type { pageStorage } from "#engine/shared/page-storage.ts";

/** A place in what the panel shows, by which it is found again after a start. */
export interface Place {
  /** From the top of it all. It leads astray as long as the earlier turns have not their full height. */
  readonly offset: number;
  /** From the top of one card's block, which goes before. */
  readonly within?: { readonly nodeId: string; readonly offset: number };
}

const offsetKey = (nodeId: string): string => `mossferry.detailScroll.${nodeId}`;
/** The card in whose block that offset lies, and how far below its beginning. */
const withinKey = (nodeId: string): string => `mossferry.detailScrollWithin.${nodeId}`;
const detachedKey = (nodeId: string): string => `mossferry.detailScrollDetached.${nodeId}`;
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

  placeOf(nodeId: string): Place | null {
    const offset = this.#storage.getItem(offsetKey(nodeId));
    if (!offset || !isOffset(Number(offset))) return null;
    const [blockId, below] = this.#storage.getItem(withinKey(nodeId))?.split(" ") ?? [];
    const within = blockId && Number.isFinite(Number(below)) ? { nodeId: blockId, offset: Number(below) } : undefined;
    return { offset: Number(offset), ...(within && { within }) };
  }

  savePlace(nodeId: string, { offset, within }: Place): void {
    if (!isOffset(offset)) return;
    this.#store(nodeId, offsetKey(nodeId), String(offset));
    if (within) this.#storage.setItem(withinKey(nodeId), `${within.nodeId} ${within.offset}`);
    else this.#storage.removeItem(withinKey(nodeId));
  }

  isDetached(nodeId: string): boolean {
    return this.#detached.has(nodeId) || this.#storage.getItem(detachedKey(nodeId)) === "1";
  }

  detach(nodeId: string, isStreaming: boolean): void {
    this.#detached.add(nodeId);
    if (isStreaming) this.#store(nodeId, detachedKey(nodeId), "1");
  }

  attach(nodeId: string): void {
    this.#detached.delete(nodeId);
    this.#storage.removeItem(detachedKey(nodeId));
  }

  #store(nodeId: string, key: string, value: string): void {
    // Every scroll event comes by here, and nearly always for the same card.
    if (nodeId !== this.#newestCardId) this.#makeRoomFor(nodeId);
    this.#storage.setItem(key, value);
  }

  #makeRoomFor(nodeId: string): void {
    this.#newestCardId = nodeId;
    const others = this.#storage.getItem(rememberedKey)?.split(" ") ?? [];
    const nodeIds = [...others.filter((id) => id !== nodeId), nodeId];
    for (const id of nodeIds.slice(0, -maxRememberedCards)) {
      this.#storage.removeItem(offsetKey(id));
      this.#storage.removeItem(withinKey(id));
      this.#storage.removeItem(detachedKey(id));
    }
    this.#storage.setItem(rememberedKey, nodeIds.slice(-maxRememberedCards).join(" "));
  }
}

const isOffset = (value: number): boolean => Number.isFinite(value) && value >= 0;
