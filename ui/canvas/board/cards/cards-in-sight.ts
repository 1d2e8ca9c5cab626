import type { Size } from "#engine/store/records/workspace-state.ts";
import { cardZoomAt } from "../../card/card-zoom-context.ts";
import {
  centreOf,
  distanceBetween,
  type Rect,
  rectContains,
  rectsOverlap,
  shownArea,
  type Viewport,
} from "../view/view-geometry.ts";
import { type BoardNode, type BoardNodes, isLargeCanvas } from "./board-nodes.ts";

export interface Sight {
  readonly nodes: BoardNodes;
  readonly viewport: Viewport | null;
  readonly size: Size | null;
  readonly mounted: readonly BoardNode[];
}

/** A frame of a moving or a resting view, or any time between two frames. */
export type Moment = "move" | "rest" | "between";

export interface Mounting {
  readonly mounted: readonly BoardNode[];
  /** False when a later frame should look again. */
  readonly isComplete: boolean;
}

/** In screen pixels around the board: where a missing card is about to be seen, and how far cards are kept ready. */
const urgentMargin = 24;
const readyMargin = 160;
const mountsPerFrame = 8;

/**
 * The cards to have on the page next: all of a small canvas; of a large one those that are kept, and those in sight.
 * Until its turn, and on the map, a card is a tile.
 */
export const chooseMounted = (sight: Sight, keptIds: ReadonlySet<string | null>, moment: Moment): Mounting => {
  const { nodes, viewport, size } = sight;
  const all = [...nodes.values()];
  if (!isLargeCanvas(nodes)) return { mounted: all, isComplete: true };
  if (!viewport || !size || cardZoomAt(viewport.zoom) === "map") {
    return { mounted: all.filter(({ id }) => keptIds.has(id)), isComplete: true };
  }

  const [urgent, ready] = [shownArea(viewport, size, urgentMargin), shownArea(viewport, size, readyMargin)];
  const mountedIds = new Set(sight.mounted.map(({ id }) => id));
  const stays = ({ id }: BoardNode): boolean => mountedIds.has(id) || keptIds.has(id);
  const wanted = all.filter(({ id, rect }) => rectsOverlap(rect, ready) || keptIds.has(id));
  const waiting = wanted.filter((node) => !stays(node));
  // Each change of the page costs a moving view a frame, so it gets few of them, and each with several cards.
  const isCrowded = sight.mounted.length > wanted.length + mountsPerFrame;
  const isUrgent = isCrowded || waiting.some(({ rect }) => rectsOverlap(rect, urgent));
  if (moment === "between" || (moment === "move" && !isUrgent))
    return { mounted: all.filter(stays), isComplete: false };

  const fromMiddle = ({ rect }: BoardNode): number => distanceBetween(centreOf(rect), centreOf(ready));
  const later = new Set(waiting.sort((one, other) => fromMiddle(one) - fromMiddle(other)).slice(mountsPerFrame));
  return { mounted: wanted.filter((node) => !later.has(node)), isComplete: later.size === 0 };
};

/** The part of the canvas to draw lines and tiles for. It reaches well past the board, and stays while it serves. */
export const chooseDrawnArea = (drawn: Rect | null, viewport: Viewport, size: Size): Rect => {
  const fresh = shownArea(viewport, size, Math.min(size.width, size.height));
  return drawn && rectContains(drawn, shownArea(viewport, size)) && drawn.width < 2 * fresh.width ? drawn : fresh;
};
