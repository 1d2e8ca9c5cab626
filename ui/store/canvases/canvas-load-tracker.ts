export interface CanvasLoad {
  readonly canvasId: string;
}

/** Knows the one load of a canvas whose answer is still wanted. */
export class CanvasLoadTracker {
  #active: { readonly canvasId: string; outdated: boolean } | null = null;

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

  /** Gives up the load of this canvas, or of any. Tells whether there was one. */
  invalidate(canvasId = this.activeCanvasId): boolean {
    if (this.#active?.canvasId !== canvasId) return false;
    this.#active = null;
    return true;
  }

  /** The canvas has changed since its load began. Somebody waits for that load, so it is repeated, not given up. */
  outdate(canvasId = this.activeCanvasId): void {
    if (this.#active?.canvasId === canvasId) this.#active.outdated = true;
  }
}
