export interface CanvasLoad {
  readonly canvasId: string;
}

/** Knows the one load of a canvas whose answer is still wanted. */
export class CanvasLoadTracker {
  #active: { readonly canvasId: string; outdated: boolean } | null = null;
  readonly #saves = new Set<Promise<unknown>>();

  get activeCanvasId(): string | null {
    return this.#active?.canvasId ?? null;
  }

  /** Takes the place of the load on its way. */
  begin(canvasId: string): CanvasLoad {
    this.#active = { canvasId, outdated: false };
    return this.#active;
  }

  /** For a load whose answer has come: what that is worth. */
  end(load: CanvasLoad): "current" | "outdated" | "unwanted" {
    if (this.#active !== load) return "unwanted";
    const { outdated } = this.#active;
    this.#active = null;
    return outdated ? "outdated" : "current";
  }

  /** Gives up the load of this canvas, or of any. */
  invalidate(canvasId = this.activeCanvasId): void {
    if (this.#active?.canvasId === canvasId) this.#active = null;
  }

  /** The canvas has changed since its load began. Somebody waits for that load, so it is repeated, not given up. */
  outdate(canvasId = this.activeCanvasId): void {
    if (this.#active?.canvasId === canvasId) this.#active.outdated = true;
  }

  /** For an edit that shows already and is yet to be saved. Cards read before that would take it back. */
  async whileSaving(save: Promise<unknown>): Promise<void> {
    this.outdate();
    this.#saves.add(save);
    await save.finally(() => this.#saves.delete(save));
  }

  afterSaves<Cards>(read: () => Promise<Cards>): Promise<Cards> {
    return this.#saves.size > 0 ? Promise.allSettled(this.#saves).then(read) : read();
  }
}
