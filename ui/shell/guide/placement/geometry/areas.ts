import type { Area } from "#ui/shared/viewport.ts";

export type Size = Pick<Area, "width" | "height">;
export type Spot = Pick<Area, "left" | "top">;

export const rightOf = ({ left, width }: Pick<Area, "left" | "width">): number => left + width;
export const bottomOf = ({ top, height }: Area): number => top + height;
export const centreXOf = ({ left, width }: Pick<Area, "left" | "width">): number => left + width / 2;
export const centreYOf = ({ top, height }: Area): number => top + height / 2;

/** Where there is no room between the limits, the lower one holds. */
export const clamp = (value: number, least: number, most: number): number => Math.max(least, Math.min(value, most));

export const grownBy = ({ left, top, width, height }: Area, margin: number): Area => ({
  left: left - margin,
  top: top - margin,
  width: width + 2 * margin,
  height: height + 2 * margin,
});

/** The part that both have; without width or height where there is none. */
export const sharedArea = (one: Area, other: Area): Area => {
  const left = Math.max(one.left, other.left);
  const top = Math.max(one.top, other.top);
  return {
    left,
    top,
    width: Math.max(0, Math.min(rightOf(one), rightOf(other)) - left),
    height: Math.max(0, Math.min(bottomOf(one), bottomOf(other)) - top),
  };
};

/** In square pixels. */
export const overlapOf = (one: Area, other: Area): number => {
  const { width, height } = sharedArea(one, other);
  return width * height;
};

/** The smallest area around them all; null around none. */
export const areaAround = (areas: readonly Area[]): Area | null => {
  if (areas.length === 0) return null;
  const left = Math.min(...areas.map((area) => area.left));
  const top = Math.min(...areas.map((area) => area.top));
  return {
    left,
    top,
    width: Math.max(...areas.map(rightOf)) - left,
    height: Math.max(...areas.map(bottomOf)) - top,
  };
};

/** The shortest way from one to the other; 0 where they touch. */
export const gapBetween = (one: Area, other: Area): number => {
  const across = Math.max(0, one.left - rightOf(other), other.left - rightOf(one));
  const down = Math.max(0, one.top - bottomOf(other), other.top - bottomOf(one));
  return Math.sqrt(across * across + down * down);
};

/** The spot nearest to the wanted one at which something of this size keeps its margin inside the area. */
export const spotInside = (area: Area, { width, height }: Size, wanted: Spot, margin = 12): Spot => ({
  left: clamp(wanted.left, area.left + margin, rightOf(area) - width - margin),
  top: clamp(wanted.top, area.top + margin, bottomOf(area) - height - margin),
});
