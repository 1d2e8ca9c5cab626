import type { Area } from "../viewport.ts";

type Size = Pick<Area, "width" | "height">;

/** Both to the anchor and to the edges of the window. */
const distance = 8;

/** Centred above the anchor, where no finger covers it; below when there is no room above. */
export const placeTooltip = (anchor: Area, bubble: Size, window: Size): Pick<Area, "left" | "top"> => {
  const centred = anchor.left + (anchor.width - bubble.width) / 2;
  const above = anchor.top - distance - bubble.height;
  const below = Math.min(anchor.top + anchor.height + distance, window.height - distance - bubble.height);
  return {
    left: Math.max(distance, Math.min(centred, window.width - distance - bubble.width)),
    top: above >= distance ? above : Math.max(distance, below),
  };
};
