import type { Position, Size } from "#engine/store/records/workspace-state.ts";

/** How the canvas lies behind the board: moved by so many screen pixels, and enlarged by the zoom. */
export interface Viewport extends Position {
  readonly zoom: number;
}

export interface Rect extends Position, Size {}

export const minZoom = 0.05;
export const maxZoom = 2;

/** Zooms so that what lay under the screen point `from` comes to lie under `to`. */
export const zoomAbout = (viewport: Viewport, wantedZoom: number, from: Position, to = from): Viewport => {
  const zoom = Math.min(maxZoom, Math.max(minZoom, wantedZoom));
  const ratio = zoom / viewport.zoom;
  return { x: to.x - (from.x - viewport.x) * ratio, y: to.y - (from.y - viewport.y) * ratio, zoom };
};

export const panBy = ({ x, y, zoom }: Viewport, dx: number, dy: number): Viewport => ({ x: x + dx, y: y + dy, zoom });

export const centredOn = (point: Position, board: Size, zoom: number): Viewport => ({
  x: board.width / 2 - point.x * zoom,
  y: board.height / 2 - point.y * zoom,
  zoom,
});

/** Shows the rectangle whole, never larger than life, with `padding` times its size to spare. */
export const fittedTo = (rect: Rect, board: Size, padding: number): Viewport => {
  const fillingZoom = Math.min(board.width / rect.width, board.height / rect.height);
  return centredOn(centreOf(rect), board, Math.max(minZoom, Math.min(1, fillingZoom / (1 + padding))));
};

export const toCanvasPoint = (point: Position, { x, y, zoom }: Viewport): Position => ({
  x: (point.x - x) / zoom,
  y: (point.y - y) / zoom,
});

/** The part of the canvas that the board shows, and `margin` screen pixels more on every side. */
export const shownArea = (viewport: Viewport, board: Size, margin = 0): Rect => ({
  ...toCanvasPoint({ x: -margin, y: -margin }, viewport),
  width: (board.width + 2 * margin) / viewport.zoom,
  height: (board.height + 2 * margin) / viewport.zoom,
});

export const centreOf = ({ x, y, width, height }: Rect): Position => ({ x: x + width / 2, y: y + height / 2 });

export const distanceBetween = (one: Position, other: Position): number => Math.hypot(one.x - other.x, one.y - other.y);

export const rectsOverlap = (one: Rect, other: Rect): boolean =>
  one.x < other.x + other.width &&
  other.x < one.x + one.width &&
  one.y < other.y + other.height &&
  other.y < one.y + one.height;

export const rectContains = (outer: Rect, inner: Rect): boolean =>
  outer.x <= inner.x &&
  outer.y <= inner.y &&
  inner.x + inner.width <= outer.x + outer.width &&
  inner.y + inner.height <= outer.y + outer.height;

/** The smallest rectangle around both. */
export const joinRects = (one: Rect, other: Rect): Rect => {
  const x = Math.min(one.x, other.x);
  const y = Math.min(one.y, other.y);
  return {
    x,
    y,
    width: Math.max(one.x + one.width, other.x + other.width) - x,
    height: Math.max(one.y + one.height, other.y + other.height) - y,
  };
};
