import { distanceBetween, joinRects, minZoom, type Rect, rectsOverlap, type Viewport } from "../view-geometry.ts";

/**
 * The nearest view that shows all cards inside the area and none under the obstacle. It zooms out only as far as it must,
 * and in only with `enlarge`, up to life size. The cards lie on the canvas, area and obstacle on the board.
 */
export const fitBoundsAvoiding = (
  viewport: Viewport,
  cards: readonly Rect[],
  area: Rect,
  obstacle: Rect | null,
  enlarge: boolean,
): Viewport => {
  const [first, ...others] = cards;
  const bounds = first && others.reduce(joinRects, first);
  if (!bounds || bounds.width <= 0 || bounds.height <= 0) return viewport;
  const isClear = (view: Viewport): boolean =>
    !obstacle || cards.every((card) => !rectsOverlap(onBoard(card, view), obstacle));
  const [best] = areasAround(area, obstacle)
    .map((part) => fittedInto(part, bounds, viewport, enlarge ? Math.max(1, viewport.zoom) : viewport.zoom))
    .filter(isClear)
    .sort((one, other) => other.zoom - one.zoom || distanceBetween(one, viewport) - distanceBetween(other, viewport));
  return best ?? viewport;
};

/** The whole area, and what remains of it above the obstacle and to its left. */
const areasAround = (area: Rect, obstacle: Rect | null): readonly Rect[] => {
  if (!obstacle || !rectsOverlap(area, obstacle)) return [area];
  const above = { ...area, height: obstacle.y - area.y };
  const beside = { ...area, width: obstacle.x - area.x };
  return [area, above, beside].filter(({ width, height }) => width > 0 && height > 0);
};

const fittedInto = (area: Rect, bounds: Rect, { x, y }: Viewport, largestZoom: number): Viewport => {
  const zoom = Math.max(minZoom, Math.min(largestZoom, area.width / bounds.width, area.height / bounds.height));
  const within = (value: number, start: number, room: number, from: number, length: number): number =>
    Math.max(start - from * zoom, Math.min(start + room - (from + length) * zoom, value));
  return {
    x: within(x, area.x, area.width, bounds.x, bounds.width),
    y: within(y, area.y, area.height, bounds.y, bounds.height),
    zoom,
  };
};

const onBoard = ({ x, y, width, height }: Rect, view: Viewport): Rect => ({
  x: x * view.zoom + view.x,
  y: y * view.zoom + view.y,
  width: width * view.zoom,
  height: height * view.zoom,
});
