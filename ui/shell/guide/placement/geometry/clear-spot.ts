import type { Area } from "#ui/shared/viewport.ts";
import { bottomOf, gapBetween, overlapOf, rightOf, type Size, type Spot, spotInside } from "./areas.ts";

/** To what must not be covered. */
const gap = 12;
/** A coach that stands already may come a little closer before it moves. */
const standingGap = 8;
/** One covered square pixel is worse than the longest way. */
const overlapCost = 100_000;

/** The spot that covers least of the obstacles, and among equals the nearest to the wanted one. */
export const findClearSpot = (usable: Area, size: Size, wanted: Spot, obstacles: readonly Area[]): Spot => {
  const lefts = [wanted.left, usable.left, rightOf(usable)];
  const tops = [wanted.top, usable.top, bottomOf(usable)];
  for (const obstacle of obstacles) {
    lefts.push(obstacle.left - size.width - gap, rightOf(obstacle) + gap);
    tops.push(obstacle.top - size.height - gap, bottomOf(obstacle) + gap);
  }

  let best: { readonly spot: Spot; readonly cost: number } | null = null;
  for (const left of lefts) {
    for (const top of tops) {
      const spot = spotInside(usable, size, { left, top });
      const covered = obstacles.reduce((sum, obstacle) => sum + overlapOf({ ...spot, ...size }, obstacle), 0);
      const cost = covered * overlapCost + Math.hypot(spot.left - wanted.left, spot.top - wanted.top);
      if (!best || cost < best.cost) best = { spot, cost };
    }
  }
  return best?.spot ?? wanted;
};

/** Whether the coach may stay where it stands. */
export const isStillClear = (usable: Area, coach: Area, obstacles: readonly Area[]): boolean => {
  const { left, top } = spotInside(usable, coach, coach);
  return left === coach.left && top === coach.top && obstacles.every((area) => gapBetween(coach, area) >= standingGap);
};
