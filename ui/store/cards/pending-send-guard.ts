type Cards = ReadonlyMap<string, unknown>;

/** Those to one canvas that have not answered yet. */
interface PendingSends {
  sends: number;
  heldBack: boolean;
  shownBefore: Cards;
  /** The cards of those that have answered meanwhile. */
  readonly sentIds: Set<string>;
}

export interface PendingSend {
  sent(nodeId: string): void;
  /** Returns whether cards were held back that can be loaded now. */
  end(): boolean;
}

/**
 * Keeps a load from showing a card before the send that made it has answered: it would stand there unselected, beside
 * the message that is still in the composer.
 */
export class PendingSendGuard {
  readonly #canvases = new Map<string, PendingSends>();

  /** Called with the cards on screen, if they are the canvas's. */
  begin(canvasId: string, shown: Cards): PendingSend {
    const canvas = this.#canvases.get(canvasId) ?? {
      sends: 0,
      heldBack: false,
      shownBefore: shown,
      sentIds: new Set(),
    };
    this.#canvases.set(canvasId, canvas);
    canvas.sends += 1;
    canvas.shownBefore = shown;
    return {
      sent: (nodeId) => void canvas.sentIds.add(nodeId),
      end: () => {
        canvas.sends -= 1;
        if (canvas.sends > 0) return false;
        this.#canvases.delete(canvasId);
        return canvas.heldBack;
      },
    };
  }

  /** Nobody can tell yet which of the new cards is the sent one, so they all wait. `shown` is null for a canvas that opens. */
  visible<Listed extends { readonly id: string }>(
    canvasId: string,
    shown: Cards | null,
    listed: readonly Listed[],
  ): readonly Listed[] {
    const canvas = this.#canvases.get(canvasId);
    if (!canvas) return listed;
    const known = listed.filter(({ id }) => (shown ?? canvas.shownBefore).has(id) || canvas.sentIds.has(id));
    canvas.heldBack ||= known.length < listed.length;
    return known;
  }
}
