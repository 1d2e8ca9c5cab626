import type { Position } from "#engine/store/records/workspace-state.ts";
import { prefersReducedMotion } from "#ui/shared/layout/layout-queries.ts";
import { panBy, type Viewport } from "./view-geometry.ts";

/** Where the viewport is kept: in the canvas component. */
export interface ViewportHolder {
  getViewport(): Viewport;
  setViewport(viewport: Viewport): unknown;
}

const easeMs = 140;
/** The time in which a glide loses all but 1/e of its speed. */
const glideDecayMs = 325;
/** In pixels per millisecond. */
const restingSpeed = 0.02;
const noticeableSpeed = 0.2;

/** Moves the view, at once or over time. Each movement ends the one before it. */
export class Camera {
  readonly #holder: ViewportHolder;
  #frame = 0;
  #easingTo: Viewport | null = null;
  #glideSpeed = 0;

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

  /** Whether the canvas still slides so fast that a finger on it means "stop" and nothing else. */
  get isGliding(): boolean {
    return this.#glideSpeed > noticeableSpeed;
  }

  jumpTo(viewport: Viewport): void {
    this.stop();
    this.#holder.setViewport(viewport);
  }

  /** With no duration the view arrives in the coming frame, so that several calls before it cost one step. */
  easeTo(target: Viewport, durationMs = easeMs): void {
    const start = this.viewport;
    const duration = durationMs > 0 && prefersReducedMotion() ? 0 : durationMs;
    this.#run((elapsed) => {
      if (elapsed >= duration) return { viewport: target, isLast: true };
      const share = 1 - (1 - elapsed / duration) ** 3;
      const between = (key: keyof Viewport): number => start[key] + (target[key] - start[key]) * share;
      return { viewport: { x: between("x"), y: between("y"), zoom: between("zoom") }, isLast: false };
    });
    this.#easingTo = target;
  }

  /** Lets the canvas run on and slow down, as every list of the phone does after a flick. */
  glide(velocity: Position): void {
    if (prefersReducedMotion()) return;
    const start = this.viewport;
    const speed = Math.hypot(velocity.x, velocity.y);
    this.#run((elapsed) => {
      const left = Math.exp(-elapsed / glideDecayMs);
      const reach = glideDecayMs * (1 - left);
      this.#glideSpeed = speed * left;
      return { viewport: panBy(start, velocity.x * reach, velocity.y * reach), isLast: speed * left < restingSpeed };
    });
    this.#glideSpeed = speed;
  }

  stop(): void {
    cancelAnimationFrame(this.#frame);
    this.#easingTo = null;
    this.#glideSpeed = 0;
  }

  #run(stepAt: (elapsedMs: number) => { readonly viewport: Viewport; readonly isLast: boolean }): void {
    this.stop();
    const started = performance.now();
    const step = (now: number): void => {
      // A frame's time is that of its beginning, which may lie before the event that asked for it.
      const { viewport, isLast } = stepAt(Math.max(0, now - started));
      if (isLast) this.stop();
      else this.#frame = requestAnimationFrame(step);
      this.#holder.setViewport(viewport);
    };
    this.#frame = requestAnimationFrame(step);
  }
}
