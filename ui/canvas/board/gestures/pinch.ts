import type { Position } from "#engine/store/records/workspace-state.ts";
import { swallowGhostClick } from "#ui/shared/gestures/ghost-click.ts";
import type { Camera } from "../view/camera.ts";
import { distanceBetween, type Viewport, zoomAbout } from "../view-geometry.ts";

interface Spread {
  readonly distance: number;
  readonly middle: Position;
}

/** The first two fingers and the view, as they were when the number of fingers last changed. */
interface PinchBaseline extends Spread {
  readonly viewport: Viewport;
}

/**
 * Two fingers zoom and carry the canvas. It follows pointers, not touches: the board can capture those, while the
 * touches of an element that leaves the page are never heard of again.
 */
export class Pinch {
  readonly #element: HTMLElement;
  readonly #camera: Camera;
  readonly #fingers = new Map<number, Position>();
  #baseline: PinchBaseline | null = null;
  #isActive = false;
  /** Of the board in the window. Asking for it at every step would make the browser lay the page out twice a frame. */
  #corner: Position = { x: 0, y: 0 };

  constructor(element: HTMLElement, camera: Camera) {
    this.#element = element;
    this.#camera = camera;
  }

  /** From the second finger until the last one has left. */
  get isActive(): boolean {
    return this.#isActive;
  }

  down(event: PointerEvent): void {
    // The first finger: whatever is still noted was lifted unseen.
    if (event.isPrimary) this.#fingers.clear();
    if (this.#fingers.size === 0) this.#corner = this.#element.getBoundingClientRect();
    this.#note(event);
    this.#isActive = this.#fingers.size > 1;
    if (this.#isActive) for (const pointerId of this.#fingers.keys()) this.#element.setPointerCapture(pointerId);
    this.#takeBaseline();
  }

  move(event: PointerEvent): void {
    if (!this.#fingers.has(event.pointerId)) return;
    this.#note(event);
    const now = this.#spread();
    if (!now || !this.#baseline) return;
    const { viewport, distance, middle } = this.#baseline;
    // Each finger reports by itself, and the view should move once for both.
    this.#camera.easeTo(zoomAbout(viewport, (viewport.zoom * now.distance) / distance, middle, now.middle), 0);
  }

  up({ pointerId }: PointerEvent): void {
    if (!this.#fingers.delete(pointerId) || !this.#isActive) return;
    swallowGhostClick();
    this.#isActive = this.#fingers.size > 0;
    this.#takeBaseline();
  }

  #note({ pointerId, clientX, clientY }: PointerEvent): void {
    this.#fingers.set(pointerId, { x: clientX - this.#corner.x, y: clientY - this.#corner.y });
  }

  #takeBaseline(): void {
    const spread = this.#spread();
    this.#baseline = spread && { ...spread, viewport: this.#camera.destination };
  }

  #spread(): Spread | null {
    const [one, other] = this.#fingers.values();
    if (!one || !other) return null;
    return {
      distance: Math.max(1, distanceBetween(one, other)),
      middle: { x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 },
    };
  }
}
