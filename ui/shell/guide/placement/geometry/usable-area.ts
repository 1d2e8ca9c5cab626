import type { Area } from "#ui/shared/viewport.ts";
import { bottomOf, rightOf, type Size } from "./areas.ts";

export interface WindowFacts {
  readonly window: Size;
  /** What the keyboard and a zoom leave of it. */
  readonly seen: Area;
  /** What the phone keeps for itself at each edge. */
  readonly insets: Readonly<Record<"top" | "right" | "bottom" | "left", number>>;
  /** Null while none are on the screen. */
  readonly noticesBottom: number | null;
}

/** Where the guide may stand. */
export const usableArea = ({ window, seen, insets, noticesBottom }: WindowFacts): Area => {
  const left = Math.max(seen.left, insets.left);
  const top = Math.max(seen.top, insets.top, noticesBottom === null ? 0 : noticesBottom + 12);
  return {
    left,
    top,
    width: Math.max(1, Math.min(rightOf(seen), window.width - insets.right) - left),
    height: Math.max(1, Math.min(bottomOf(seen), window.height - insets.bottom) - top),
  };
};
