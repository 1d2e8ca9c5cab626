import { compareText } from "#engine/shared/text-order.ts";
import type { Canvas, Card } from "#ui/store/app-state.ts";

/** What a whole card and its summary both tell. A message to a computer can be still on its way. */
export type CardState = Pick<Card, "id" | "canvasId" | "status" | "userMessage" | "createdAt" | "delivery">;

export type GeneratingCard = Omit<CardState, "status" | "delivery">;

/**
 * The cards of all canvases whose answer is still coming. The cards of the open canvas, the summaries of all others and
 * the engine's events lag behind each other; a card that has ended is never brought back by the slower source.
 */
export class GeneratingCanvasTracker {
  readonly #active = new Map<string, GeneratingCard>();
  /** The engine has told of their end. */
  readonly #finished = new Set<string>();
  /** Some list has shown them as done. Only the open canvas can say that one runs again. */
  readonly #completedSnapshots = new Set<string>();

  finish(id: string): void {
    this.#active.delete(id);
    this.#finished.add(id);
  }

  /** Without summaries, what is known of the other canvases stays. */
  reconcile(
    summaries: Iterable<CardState> | undefined,
    currentCanvasNodes: ReadonlyMap<string, CardState>,
    currentCanvasId: string | null,
  ): void {
    for (const { id, canvasId } of this.#active.values()) {
      if (summaries || canvasId === currentCanvasId) this.#active.delete(id);
    }
    for (const summary of summaries ?? []) if (!currentCanvasNodes.has(summary.id)) this.#update(summary);
    for (const card of currentCanvasNodes.values()) {
      if (card.status === "streaming") this.#completedSnapshots.delete(card.id);
      this.#update(card);
    }
  }

  /** Newest first. Those whose canvas has left the list are forgotten. */
  nodes(canvases: readonly Pick<Canvas, "id">[]): readonly GeneratingCard[] {
    for (const { id, canvasId } of this.#active.values()) {
      if (!canvases.some((canvas) => canvas.id === canvasId)) this.#active.delete(id);
    }
    return [...this.#active.values()].sort((a, b) => b.createdAt - a.createdAt || compareText(a.id, b.id));
  }

  #update({ id, canvasId, status, userMessage, createdAt, delivery }: CardState): void {
    if (status === "done") this.#completedSnapshots.add(id);
    if (delivery && delivery.state !== "sent") return;
    if (status !== "streaming" || this.#finished.has(id) || this.#completedSnapshots.has(id)) return;
    this.#active.set(id, { id, canvasId, userMessage, createdAt });
  }
}
