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

export interface Mounting {
  readonly mounted: readonly BoardNode[];
  /** False while cards in sight still wait for their turn. */
  readonly isComplete: boolean;
}

/** In screen pixels around the board. Cards leave further out than they come, so that none flickers at the border. */
const comingMargin = 120;
const leavingMargin = 240;

/**
 * The cards to have on the page next: all of a small canvas; of a large one those that are kept, and those in sight,
 * of which only `atMost` may be new, the middle of the screen first. Until its turn, and from afar, a card is a tile.
 */
export const chooseMounted = (sight: Sight, keptIds: ReadonlySet<string | null>, atMost: number): Mounting => {
  const { nodes, viewport, size } = sight;
  const all = [...nodes.values()];
  if (!isLargeCanvas(nodes)) return { mounted: all, isComplete: true };
  if (!viewport || !size || cardZoomAt(viewport.zoom) === "map") {
    return { mounted: all.filter(({ id }) => keptIds.has(id)), isComplete: true };
  }

  const [coming, leaving] = [shownArea(viewport, size, comingMargin), shownArea(viewport, size, leavingMargin)];
  const mountedIds = new Set(sight.mounted.map(({ id }) => id));
  const near = all.filter(({ id, rect }) => rectsOverlap(rect, leaving) || keptIds.has(id));
  const stays = ({ id }: BoardNode): boolean => mountedIds.has(id) || keptIds.has(id);
  const fromMiddle = ({ rect }: BoardNode): number => distanceBetween(centreOf(rect), centreOf(coming));
  const waiting = near
    .filter((node) => !stays(node) && rectsOverlap(node.rect, coming))
    .sort((one, other) => fromMiddle(one) - fromMiddle(other));
  const admitted = waiting.slice(0, atMost);
  return {
    mounted: near.filter((node) => stays(node) || admitted.includes(node)),
    isComplete: waiting.length === admitted.length,
  };
};

/** The part of the canvas to draw lines and tiles for. It reaches well past the board, and stays while it serves. */
export const chooseDrawnArea = (drawn: Rect | null, viewport: Viewport, size: Size): Rect => {
  const fresh = shownArea(viewport, size, Math.max(size.width, size.height) / 2);
  return drawn && rectContains(drawn, shownArea(viewport, size)) && drawn.width < 2 * fresh.width ? drawn : fresh;
};
