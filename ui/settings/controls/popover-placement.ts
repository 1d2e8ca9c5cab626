import type { Area } from "#ui/shared/viewport.ts";

export interface PopoverPlace {
  readonly left: number;
  readonly top: number;
  readonly maxHeight: number;
}

const margin = 16;
const gap = 6;

/** Below its icon, unless it does not fit there and above is more room. `wanted` is its size with all of its text. */
export const placePopover = (icon: Area, wanted: Pick<Area, "width" | "height">, visible: Area): PopoverPlace => {
  const topWhenBelow = icon.top + icon.height + gap;
  const below = Math.max(0, visible.top + visible.height - margin - topWhenBelow);
  const above = Math.max(0, icon.top - gap - visible.top - margin);
  const rightmost = visible.left + visible.width - margin - wanted.width;
  const left = Math.max(visible.left + margin, Math.min(icon.left, rightmost));
  return wanted.height <= below || below >= above
    ? { left, top: topWhenBelow, maxHeight: below }
    : { left, top: icon.top - gap - Math.min(wanted.height, above), maxHeight: above };
};
