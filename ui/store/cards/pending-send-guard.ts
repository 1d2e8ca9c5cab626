import type { Card } from "../app-state.ts";

/**
 * Keeps a load from showing a card before the send that made it has answered: it would stand there unselected, beside
 * the message that is still in the composer.
 */
export class PendingSendGuard {
  readonly #canvases = new Map<string, { sends: number; heldBack: boolean }>();

  /** Gives what ends the send, which tells whether cards were held back that can be loaded now. */
  begin(canvasId: string): () => boolean {
    const canvas = this.#canvases.get(canvasId) ?? { sends: 0, heldBack: false };
    this.#canvases.set(canvasId, canvas);
    canvas.sends += 1;
    return () => {
      canvas.sends -= 1;
      if (canvas.sends > 0) return false;
      this.#canvases.delete(canvasId);
      return canvas.heldBack;
    };
  }

  /** Nobody can tell yet which of the new cards is the sent one, so they all wait. */
  visible(canvasId: string, shown: ReadonlyMap<string, Card>, listed: readonly Card[]): readonly Card[] {
    const canvas = this.#canvases.get(canvasId);
    if (!canvas) return listed;
    const known = listed.filter(({ id }) => shown.has(id));
    canvas.heldBack ||= known.length < listed.length;
    return known;
  }
}
