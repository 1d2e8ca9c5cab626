import type { Position } from "#engine/store/records/workspace-state.ts";
import { exceedsPanSlop } from "#ui/shared/gestures/gesture-values.ts";

export interface FingerStep extends Position {
  readonly time: number;
}

/** Only the end of a movement tells how fast the finger left. */
const lookBackMs = 100;
/** A finger that stood still for so long has put the canvas down. */
const pauseMs = 50;
/** In pixels per millisecond. */
const slowestFlick = 0.3;
const fastestFlick = 5;

/** The velocity with which a finger that took these steps let go; null when it did not throw the canvas. */
export const flickVelocity = (steps: readonly FingerStep[], liftedAt: number): Position | null => {
  const last = steps.at(-1);
  if (!last || liftedAt - last.time > pauseMs) return null;
  const first = steps.find(({ time }) => last.time - time <= lookBackMs) ?? last;
  const [dx, dy, duration] = [last.x - first.x, last.y - first.y, last.time - first.time];
  const speed = Math.hypot(dx, dy) / duration;
  if (duration <= 0 || !exceedsPanSlop(dx, dy) || speed < slowestFlick) return null;
  const brake = Math.min(1, fastestFlick / speed);
  return { x: (dx / duration) * brake, y: (dy / duration) * brake };
};
