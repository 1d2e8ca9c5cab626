import type { Area } from "#ui/shared/viewport.ts";
import { centreXOf, clamp, rightOf, type Size, type Spot } from "./areas.ts";

export interface RideSurroundings {
  /** Without the place of on-screen notices, which the coach may pass under. */
  readonly usable: Area;
  /** Across the window, from where to where the coach may ride. */
  readonly band: Pick<Area, "left" | "width">;
  readonly card: Pick<Area, "left" | "top" | "width">;
}

const margin = 12;
/** To the card: when the coach has come to rest, and the least on the way. */
const restingGap = 20;
const leastGap = 12;
/** How long the coach takes for most of its way, in milliseconds. */
const lag = 140;
/** Nobody sees the rest of the way. */
const arrived = 0.25;

export const ridingWidth = (band: Pick<Area, "width">): number => Math.min(340, band.width - 2 * margin);

/** Where the coach comes to rest: centred over the card, and never off the screen. */
export const spotAboveCard = ({ usable, band, card }: RideSurroundings, { width, height }: Size): Spot => ({
  left: clamp(centreXOf(card) - width / 2, band.left + margin, rightOf(band) - width - margin),
  top: Math.max(usable.top + margin, card.top - height - restingGap),
});

/** The next step on the way there. However fast the card moves, the coach does not come to lie on it. */
export const rideAboveCard = (around: RideSurroundings, size: Size, from: Spot, elapsedMs: number): Spot => {
  const target = spotAboveCard(around, size);
  const share = 1 - Math.exp(-clamp(elapsedMs, 0, 32) / lag);
  const approach = (start: number, end: number): number =>
    Math.abs(end - start) < arrived ? end : start + (end - start) * share;
  return {
    left: approach(from.left, target.left),
    top: clamp(approach(from.top, target.top), around.usable.top + margin, around.card.top - size.height - leastGap),
  };
};
