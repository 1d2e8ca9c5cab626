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
} from "../view-geometry.ts";
import { type BoardNode, type BoardNodes, isLargeCanvas } from "./board-nodes.ts";

/** Parts of the canvas around the view. They stay as they are while they serve, so most steps of a pan change nothing. */
export interface Sight {
  /** Where lines and tiles are drawn. */
  readonly drawnArea: Rect | null;
  /** Where the cards of a large canvas are on the page. Null on the map, which has tiles alone. */
  readonly mountedArea: Rect | null;
}

export interface Mounting {
  readonly mounted: readonly BoardNode[];
  /** False while cards in sight still wait for their turn. */
  readonly isComplete: boolean;
}

/** In screen pixels around the board: what an area covers when it is new, and what it must cover to stay. */
const margins = { drawn: 400, mounted: 180, least: 24 };

export const nextSight = (sight: Sight, viewport: Viewport, size: Size): Sight => {
  const needed = shownArea(viewport, size, margins.least);
  const keptOrRenewed = (area: Rect | null, margin: number): Rect => {
    const fresh = shownArea(viewport, size, margin);
    return area && rectContains(area, needed) && area.width < 1.4 * fresh.width ? area : fresh;
  };
  return {
    drawnArea: keptOrRenewed(sight.drawnArea, margins.drawn),
    mountedArea: cardZoomAt(viewport.zoom, true) === "map" ? null : keptOrRenewed(sight.mountedArea, margins.mounted),
  };
};

/**
 * The cards to have on the page next: all of a small canvas; of a large one those that are kept, and those in the area,
 * of which `atMost` may be new, the middle first. Until its turn a card is a tile. One that has had its turn stays as far
 * as lines are drawn, since a finger often comes back. On the map the first lets the keys in.
 */
export const chooseMounted = (
  {
    nodes,
    mounted,
    mountedArea,
    drawnArea,
  }: Sight & { readonly nodes: BoardNodes; readonly mounted: readonly BoardNode[] },
  keptIds: ReadonlySet<string | null>,
  atMost: number,
): Mounting => {
  const all = [...nodes.values()];
  if (!isLargeCanvas(nodes)) return { mounted: all, isComplete: true };
  if (!mountedArea || !drawnArea) {
    return { mounted: all.filter(({ id }, index) => index === 0 || keptIds.has(id)), isComplete: true };
  }

  const mountedIds = new Set(mounted.map(({ id }) => id));
  const wanted = all.filter(
    ({ id, rect }) => rectsOverlap(rect, mountedIds.has(id) ? drawnArea : mountedArea) || keptIds.has(id),
  );
  const fromMiddle = ({ rect }: BoardNode): number => distanceBetween(centreOf(rect), centreOf(mountedArea));
  const later = wanted
    .filter(({ id }) => !mountedIds.has(id) && !keptIds.has(id))
    .sort((one, other) => fromMiddle(one) - fromMiddle(other))
    .slice(atMost);
  return { mounted: wanted.filter((node) => !later.includes(node)), isComplete: later.length === 0 };
};

/** The cards before and after it. With them on the page, Tab leads from card to card, wherever these lie. */
export const neighboursOf = (nodes: BoardNodes, nodeId: string | null): readonly string[] => {
  if (nodeId === null) return [];
  const ids = [...nodes.keys()];
  const index = ids.indexOf(nodeId);
  return index < 0 ? [] : ids.slice(Math.max(0, index - 1), index + 2);
};
