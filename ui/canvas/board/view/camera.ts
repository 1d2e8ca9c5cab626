import { prefersReducedMotion } from "#ui/shared/layout/layout-queries.ts";
import type { Viewport } from "../view-geometry.ts";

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
  #animation: Animation | null = null;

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
  easeTo(target: Viewport, durationMs = easeMs, ease = slowDown): void {
    const start = this.viewport;
    const duration = durationMs > 0 && prefersReducedMotion() ? 0 : durationMs;
    const started = performance.now();
    this.#travelTo(target, (now) => {
      // A frame's time is that of its beginning, which may lie before the event that asked for it.
      const elapsed = Math.max(0, now - started);
      return elapsed < duration ? between(start, target, ease(elapsed / duration)) : null;
    });
  }

  /** Moves as a running animation proceeds. Whatever stops the view cancels the animation. */
  follow(animation: Animation, target: Viewport, viewAt: (progress: number) => Viewport): void {
    this.#travelTo(target, () => {
      const progress = animation.effect?.getComputedTiming().progress;
      return typeof progress === "number" ? viewAt(progress) : null;
    });
    this.#animation = animation;
  }

  stop(): void {
    cancelAnimationFrame(this.#frame);
    this.#easingTo = null;
    if (this.#animation?.playState === "running") this.#animation.cancel();
    this.#animation = null;
  }

  /** `viewAt` gives the view of each frame, and null when it is time to arrive. */
  #travelTo(target: Viewport, viewAt: (now: number) => Viewport | null): void {
    this.stop();
    this.#easingTo = target;
    const step = (now: number): void => {
      const viewport = viewAt(now);
      if (viewport) {
        this.#frame = requestAnimationFrame(step);
        this.#holder.setViewport(viewport);
      } else this.jumpTo(target);
    };
    this.#frame = requestAnimationFrame(step);
  }
}

const slowDown = (share: number): number => 1 - (1 - share) ** 3;

const between = (start: Viewport, end: Viewport, share: number): Viewport => {
  const at = (key: keyof Viewport): number => start[key] + (end[key] - start[key]) * share;
  return { x: at("x"), y: at("y"), zoom: at("zoom") };
};
