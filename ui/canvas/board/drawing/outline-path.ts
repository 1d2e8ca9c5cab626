import type { Rect } from "../view-geometry.ts";

/** A rectangle as a piece of a vector path, so that many can be drawn as one. */
export const outlinePath = ({ x, y, width, height }: Rect, radius = 0): string => {
  if (radius === 0) return `M${x} ${y}h${width}v${height}h${-width}z`;
  const [r, across, down] = [radius, width - 2 * radius, height - 2 * radius];
  const upperHalf = `M${x} ${y + r}q0 -${r} ${r} -${r}h${across}q${r} 0 ${r} ${r}`;
  return `${upperHalf}v${down}q0 ${r} -${r} ${r}h${-across}q-${r} 0 -${r} -${r}z`;
};
