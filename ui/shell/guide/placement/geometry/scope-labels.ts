/*
 * Chooses a spot for each scope's label by trying six places around its box, pushing each inside
 * the usable area and keeping the one that covers least. The scopes are handled in order, and a
 * label once set becomes an obstacle for those after it, so the order of the input affects the
 * result.
 */
import type { Area } from "#ui/shared/viewport.ts";
import type { ScopeBox, ScopeMark } from "../guide-marks.ts";
import { bottomOf, overlapOf, rightOf, type Size, type Spot, spotInside } from "./areas.ts";

export interface LabelledScope extends ScopeBox {
  /** Of its label. */
  readonly labelSize: Size;
}

const edgeMargin = 6;

/** Each label stands at its box, where it covers least of the boxes, the labels before it and `avoided`. */
export const placeScopeLabels = (
  usable: Area,
  scopes: readonly LabelledScope[],
  avoided: readonly Area[],
): readonly ScopeMark[] => {
  // A label's own box counts too: a spot that the screen's edge pushes back onto the box is
  // charged for it.
  const obstacles = [...scopes.map(({ area }) => area), ...avoided.map(withMargin)];
  return scopes.map(({ scope, area, labelSize }) => {
    // Reads the list when called, so labels pushed later count for the scopes that follow. Where
    // obstacles overlap, the shared part counts twice.
    const covered = (spot: Spot): number =>
      obstacles.reduce((sum, obstacle) => sum + overlapOf({ ...spot, ...labelSize }, obstacle), 0);
    // Spots are moved inside before they are measured, since the move can create an overlap. The
    // strict comparison keeps the earlier spot on a tie.
    const label = spotsAround(area, labelSize)
      .map((spot) => spotInside(usable, labelSize, spot, edgeMargin))
      .reduce((best, spot) => (covered(spot) < covered(best) ? spot : best));
    obstacles.push({ ...label, ...labelSize });
    return { scope, area, label };
  });
};

/** What lies under it casts a shadow downwards. */
const withMargin = ({ left, top, width, height }: Area): Area => ({
  left: left - 4,
  top: top - 4,
  width: width + 8,
  height: height + 14,
});

/** The best first. */
const spotsAround = (box: Area, { width, height }: Size): readonly Spot[] => {
  const [above, below] = [box.top - height - 4, bottomOf(box) + 4];
  const flushRight = rightOf(box) - width;
  return [
    { left: flushRight, top: above },
    { left: flushRight, top: below },
    { left: box.left - width - 6, top: box.top },
    { left: rightOf(box) + 6, top: box.top },
    { left: box.left, top: below },
    { left: box.left, top: above },
  ];
};
