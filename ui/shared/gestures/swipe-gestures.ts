// `along` is the finger's travel in the direction of the gesture, `across` its travel to the side, both in pixels.

/** Enough to take the touch over for a panel that follows the finger. */
export const isOpenSwipe = (along: number, across: number): boolean => along >= 6 && along > 1.1 * Math.abs(across);

/** Enough to complete: a panel closes, a screen goes back. */
export const isCloseSwipe = (along: number, across: number): boolean => along >= 48 && along > 2 * Math.abs(across);

/** The finger went backwards or mainly across, so it means something else. */
export const isSwipeCancel = (along: number, across: number): boolean =>
  along < -12 || Math.abs(across) > Math.max(12, 1.2 * Math.abs(along));
