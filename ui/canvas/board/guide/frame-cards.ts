import { joinRects, type Rect, type Viewport } from "../view-geometry.ts";
import { fitBoundsAvoiding } from "./fit-bounds.ts";

/** What lies around the cards that the guide points at, in the pixels of the window. */
export interface Surroundings {
  readonly board: Rect;
  /** The cards belong between these lines. */
  readonly top: number;
  readonly bottom: number;
  /** Null when it may be covered. */
  readonly composer: Rect | null;
  readonly minimap: Rect | null;
  /** The height of the guide's own panel, while that hangs from the top of the window and may cover cards. */
  readonly coachHeight: number | null;
}

export interface Framing {
  readonly target: Viewport;
  /** Where the way there begins, when the cards must come out from under what covers them at once. */
  readonly start: Viewport | null;
}

interface FramingOptions {
  readonly enlarge: boolean;
  /** The canvas has not been framed before. */
  readonly isFirst: boolean;
}

const gap = { side: 20, below: 28, composer: 12, minimap: 12, coach: 24 };
const leastHeight = 40;

/** Where to move the view from `viewport`, so that all cards are seen between what covers the canvas. */
export const frameCards = (
  cards: readonly Rect[],
  viewport: Viewport,
  around: Surroundings,
  { enlarge, isFirst }: FramingOptions,
): Framing => {
  const area = freeArea(around);
  const target = fitBoundsAvoiding(viewport, cards, area, minimapOnBoard(around), enlarge);
  const { board, top, coachHeight } = around;
  const highest = board.y + viewport.y + Math.min(...cards.map(({ y }) => y)) * viewport.zoom;
  const isUnderCoach = coachHeight !== null && highest < board.y + coachHeight + gap.coach;
  const startsBelow = highest < top - 1 && (isFirst || isUnderCoach);
  return { target, start: startsBelow ? movedBelow(area, cards, viewport, target) : null };
};

/** On the board, without what the guide's lines and the composer take of it. */
const freeArea = ({ board, top, bottom, composer }: Surroundings): Rect => {
  const coversBoard =
    composer && composer.y > board.y && composer.x < board.x + board.width && board.x < composer.x + composer.width;
  const composerTop = coversBoard ? composer.y - board.y - gap.composer : board.height;
  const end = Math.min(board.height, bottom - board.y, composerTop);
  const start = Math.max(0, Math.min(top - board.y, end - leastHeight));
  return {
    x: gap.side,
    y: start,
    width: Math.max(1, board.width - 2 * gap.side),
    height: Math.max(1, end - start - gap.below),
  };
};

const minimapOnBoard = ({ board, minimap }: Surroundings): Rect | null =>
  minimap && {
    x: minimap.x - board.x - gap.minimap,
    y: minimap.y - board.y - gap.minimap,
    width: minimap.width + 2 * gap.minimap,
    height: minimap.height + 2 * gap.minimap,
  };

/** With the tops of the cards on the upper line, and as little else changed as possible. */
const movedBelow = (area: Rect, cards: readonly Rect[], viewport: Viewport, target: Viewport): Viewport => {
  const { y, height } = cards.reduce(joinRects);
  const { x, zoom } = height * viewport.zoom <= area.height ? viewport : target;
  return { x, y: area.y - y * zoom, zoom };
};
