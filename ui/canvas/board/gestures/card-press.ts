import { longPressEvent, sendWindowEvent } from "#engine/shared/window-events.ts";
import type { Position } from "#engine/store/records/workspace-state.ts";
import {
  dragHoldMs,
  exceedsPanSlop,
  longPressVibration,
  toCanvasDistance,
} from "#ui/shared/gestures/gesture-values.ts";
import { isPhonePlatform } from "#ui/shared/layout/page-platform.ts";
import type { Board } from "../board.ts";
import { panBy, type Viewport } from "../view-geometry.ts";

/** A finger or pen on a card. Lifted, it was a tap; moved, it pans the canvas; held, it picks the card up. */
export class CardPress {
  readonly pointerId: number;
  readonly nodeId: string;
  readonly #board: Board;
  readonly #start: Position;
  readonly #viewport: Viewport;
  readonly #longPress: ReturnType<typeof setTimeout>;
  #mode: "pending" | "pan" | "node" = "pending";

  constructor(board: Board, nodeId: string, { pointerId, clientX, clientY }: PointerEvent) {
    this.pointerId = pointerId;
    this.nodeId = nodeId;
    this.#board = board;
    this.#start = { x: clientX, y: clientY };
    this.#viewport = board.camera.viewport;
    this.#longPress = setTimeout(() => this.#pickUp(), dragHoldMs);
  }

  get mode() {
    return this.#mode;
  }

  move({ clientX, clientY }: PointerEvent): void {
    const [dx, dy] = [clientX - this.#start.x, clientY - this.#start.y];
    const { zoom } = this.#viewport;
    if (this.#mode === "pending" && exceedsPanSlop(dx, dy)) this.#pan();
    if (this.#mode === "pan") this.#board.camera.jumpTo(panBy(this.#viewport, dx, dy));
    if (this.#mode === "node") this.#board.dragBy(toCanvasDistance(dx, zoom), toCanvasDistance(dy, zoom));
  }

  /** From now on the press is neither a tap nor a long press. */
  #pan(): void {
    clearTimeout(this.#longPress);
    this.#mode = "pan";
  }

  /** A card that was picked up stays where it is. */
  end(): void {
    clearTimeout(this.#longPress);
    if (this.#mode === "node") this.#board.endDrag();
  }

  /** A card that was picked up goes back. */
  cancel(): void {
    clearTimeout(this.#longPress);
    if (this.#mode === "node") this.#board.cancelDrag();
  }

  #pickUp(): void {
    this.#mode = "node";
    this.#board.beginDrag(this.nodeId, true);
    if (isPhonePlatform()) sendWindowEvent(longPressEvent);
    else navigator.vibrate?.(longPressVibration);
  }
}
