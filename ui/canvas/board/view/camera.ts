import { prefersReducedMotion } from "#ui/shared/layout/layout-queries.ts";
import type { Viewport } from "./view-geometry.ts";

/** Where the viewport is kept: in the canvas component. */
export interface ViewportHolder {
  getViewport(): Viewport;
  setViewport(viewport: Viewport): unknown;
}

const easeMs = 140;

/** Moves the view, at once or over time. Each movement ends the one before it. */
export class Camera {
  readonly #holder: ViewportHolder;
  #frame = 0;
  #easingTo: Viewport | null = null;

  constructor(holder: ViewportHolder) {
    this.#holder = holder;
  }

  get viewport(): Viewport {
    return this.#holder.getViewport();
  }

  /** Where the view is heading. Steps that follow each other quickly start from here, and so add up. */
  get destination(): Viewport {
    return this.#easingTo ?? this.viewport;
  }

  jumpTo(viewport: Viewport): void {
    this.stop();
    this.#holder.setViewport(viewport);
  }

  /** With no duration the view arrives in the coming frame, so that several calls before it cost one step. */
  easeTo(target: Viewport, durationMs = easeMs): void {
    this.stop();
    this.#easingTo = target;
    const start = this.viewport;
    const duration = durationMs > 0 && prefersReducedMotion() ? 0 : durationMs;
    const started = performance.now();
    const step = (now: number): void => {
      // A frame's time is that of its beginning, which may lie before the event that asked for it.
      const elapsed = Math.max(0, now - started);
      if (elapsed < duration) {
        this.#frame = requestAnimationFrame(step);
        this.#holder.setViewport(between(start, target, 1 - (1 - elapsed / duration) ** 3));
      } else this.jumpTo(target);
    };
    this.#frame = requestAnimationFrame(step);
  }

  stop(): void {
    cancelAnimationFrame(this.#frame);
    this.#easingTo = null;
  }
}

const between = (start: Viewport, end: Viewport, share: number): Viewport => {
  const at = (key: keyof Viewport): number => start[key] + (end[key] - start[key]) * share;
  return { x: at("x"), y: at("y"), zoom: at("zoom") };
};
