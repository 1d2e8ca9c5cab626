import type { Area } from "#ui/shared/viewport.ts";
import { bottomOf, centreXOf, centreYOf, rightOf, sharedArea } from "./areas.ts";

/** What the strip teaches: to push the detail panel out to the right, or to pull the canvas list in from the left. */
export type SwipeKind = "close-detail" | "canvas-list";

export interface SwipeSurroundings {
  readonly usable: Area;
  /** The left edge of what is seen, notches included. */
  readonly screenLeft: number;
  readonly detail: Area | null;
  /** The button that opens the canvas list. */
  readonly tab: Area | null;
  readonly coach: Area | null;
}

export const swipeStripHeight = 80;

const margin = 12;

/** The strip on which a hand shows the swipe; null where it has no room. */
export const placeSwipeStrip = (kind: SwipeKind, around: SwipeSurroundings): Area | null =>
  kind === "canvas-list" ? stripAtTab(around) : stripOverDetail(around);

/** From the edge of the screen to a little past its middle. */
const stripAtTab = ({ usable, screenLeft, tab }: SwipeSurroundings): Area | null => {
  if (!tab || freeHeight(usable) < swipeStripHeight) return null;
  return {
    left: screenLeft,
    top: centreYOf(tab) - swipeStripHeight / 2,
    width: Math.max(80, centreXOf(usable) - screenLeft + 24),
    height: swipeStripHeight,
  };
};

/** In the middle of the panel, or as near to it as the coach allows. */
const stripOverDetail = ({ usable, detail, coach }: SwipeSurroundings): Area | null => {
  if (!detail) return null;
  const area = sharedArea(usable, detail);
  const width = Math.min(240, area.width - 48);
  if (width < 80 || freeHeight(area) < swipeStripHeight) return null;

  const strips = [0.5, 0.75, 0.25, 0.9, 0.1].map((share) => ({
    left: centreXOf(area) - width / 2,
    top: area.top + margin + (freeHeight(area) - swipeStripHeight) * share,
    width,
    height: swipeStripHeight,
  }));
  return strips.find((strip) => !coach || isClear(strip, coach)) ?? null;
};

const freeHeight = ({ height }: Area): number => height - 2 * margin;

const isClear = (strip: Area, coach: Area): boolean =>
  strip.left >= rightOf(coach) ||
  coach.left >= rightOf(strip) ||
  bottomOf(strip) + margin <= coach.top ||
  strip.top >= bottomOf(coach) + margin;
