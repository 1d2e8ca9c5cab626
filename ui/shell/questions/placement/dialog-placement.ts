import type { Area } from "#ui/shared/viewport.ts";
import type { Position } from "../state/question-store.ts";

interface Surroundings {
  /** The part of the window that is seen. */
  readonly visible: Area;
  /** What the phone keeps for itself at the top and at the bottom of it. */
  readonly safeArea: { readonly top: number; readonly bottom: number };
  /** Where the user has put the dialog. */
  readonly position: Position | null;
  /** With nothing to scroll. */
  readonly naturalHeight: number;
  readonly composers: readonly Area[];
  /** Of those that were on the screen when the dialog came. */
  readonly noticesBottom: number;
}

export interface Placement {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly availableHeight: number;
}

const maxWidth = 560;
/** To the edges of the window. A dialog that was dragged there may touch them. */
const usualMargin = 16;
const usualGapBelow = 12;
const gapToNotices = 8;
const leastHeight = 48;

/**
 * Where the question dialog lies: at the top right, below the notices, and above the composer if it fits there, else over
 * it; or where the user has put it, as far as that is still to be seen. Null when there is no room for any.
 */
export const placeDialog = ({ visible, safeArea, position, ...around }: Surroundings): Placement | null => {
  if (visible.width < leastHeight || visible.height < leastHeight) return null;
  const [margin, gapBelow] = position ? [0, 0] : [usualMargin, usualGapBelow];
  const width = Math.max(0, Math.min(maxWidth, visible.width - 2 * usualMargin));
  const furthestLeft = visible.left + visible.width - width - margin;
  const left = Math.max(visible.left + margin, Math.min(position?.x ?? furthestLeft, furthestLeft));

  const highest = visible.top + safeArea.top + margin;
  const lowest = visible.top + visible.height - safeArea.bottom - margin;
  if (position) {
    const height = Math.min(around.naturalHeight, lowest - highest);
    const top = Math.max(highest, Math.min(position.y, lowest - height));
    return withRoom({ left, top, width, availableHeight: lowest - top });
  }
  const top = Math.max(
    highest,
    visible.top + Math.min(64 + safeArea.top, visible.height / 10),
    Math.min(around.noticesBottom + gapToNotices, visible.top + visible.height / 3),
  );
  const neededHeight = Math.min(around.naturalHeight, lowest - top - gapBelow);
  const tops = around.composers
    .filter((composer) => isBelow(composer, { left, width }, visible.top))
    .map((composer) => composer.top)
    .filter((composerTop) => composerTop - gapBelow - top >= neededHeight);
  return withRoom({ left, top, width, availableHeight: Math.min(lowest, ...tops) - top - gapBelow });
};

const withRoom = (placement: Placement): Placement | null =>
  placement.availableHeight < leastHeight ? null : placement;

const isBelow = (composer: Area, { left, width }: Pick<Area, "left" | "width">, top: number): boolean =>
  composer.width > 0 &&
  composer.height > 0 &&
  composer.left + composer.width > left &&
  composer.left < left + width &&
  composer.top + composer.height > top;
