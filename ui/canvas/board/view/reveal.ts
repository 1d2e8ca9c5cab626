import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import type { Size } from "#engine/store/records/workspace-state.ts";
import type { Board, BoardState } from "../board.ts";
import { type BoardNode, tallestOrdinaryCard } from "../cards/board-nodes.ts";
import { panBy, type Rect, rectContains, rectsOverlap, shownArea, type Viewport } from "../view-geometry.ts";
import { isGuideFraming } from "./guide-stage.ts";

/** Slow enough for the eye to follow where the view goes. */
const revealMs = 280;

/** In screen pixels: the room of the status panel above, and of the zoom buttons and the minimap below. */
export const margins = { top: 72, side: 24, bottom: 176 };

/** Moves the view no further than it takes to show the card clear of what floats over the canvas. The zoom stays. */
export const revealCard = ({ store, camera }: Board, nodeId: string): void => {
  const { nodes, size } = store.getState();
  const node = nodes.get(nodeId);
  if (!node || !size) return;
  const base = camera.destination;
  const target = viewRevealing(grownRect(node), base, size);
  if (target.x !== base.x || target.y !== base.y) camera.easeTo(target, revealMs);
};

/**
 * Follows what is taken out of sight by something other than a move of the view, until the returned function is called.
 * `typedInId` names the card that the soft keyboard is open for.
 */
export const revealLostCards = (board: Board, typedInId: () => string | null): Unsubscribe =>
  board.store.subscribe((state, before) => {
    if (board.isHoldingCard) return;
    const lost =
      state.size !== before.size
        ? coveredCard(state, before, typedInId())
        : state.nodes !== before.nodes && carriedOffCard(state, before);
    if (lost && !state.guideFocus && !isGuideFraming()) revealCard(board, lost.id);
  });

/** The open card when a panel has taken its part of the board, or the note that the keyboard has. */
const coveredCard = ({ nodes, viewport, size }: BoardState, before: BoardState, typedInId: string | null) => {
  if (!viewport || !size || !before.size) return undefined;
  const isNarrower = size.width < before.size.width;
  if (!isNarrower && size.height >= before.size.height) return undefined;
  const node = [...nodes.values()].find(({ id, data }) =>
    typedInId ? id === typedInId : isNarrower && data.isSelected,
  );
  const wasInSight = node && rectsOverlap(node.rect, shownArea(viewport, before.size));
  return wasInSight && !rectContains(shownArea(viewport, size), node.rect) ? node : undefined;
};

/** Arranging, or undoing it, may carry off the open card, or every card that was in sight. */
const carriedOffCard = ({ nodes, viewport, size }: BoardState, before: BoardState) => {
  if (!viewport || !size) return undefined;
  const area = shownArea(viewport, size, -margins.side);
  const isInSight = (node: BoardNode | undefined): boolean => node !== undefined && rectsOverlap(node.rect, area);
  const all = [...nodes.values()];
  const gone = all.filter((node) => !isInSight(node) && isInSight(before.nodes.get(node.id)));
  return gone.find(({ data }) => data.isSelected) ?? (all.some(isInSight) ? undefined : gone[0]);
};

/** An answer that has only begun needs the room that it will have. */
const grownRect = ({ rect, status, data }: BoardNode): Rect =>
  status === "streaming" && !data.resized ? { ...rect, height: Math.max(rect.height, tallestOrdinaryCard) } : rect;

/** A card too large for the board is centred, and seen from its top. */
const viewRevealing = (rect: Rect, viewport: Viewport, board: Size): Viewport => {
  const { x, y, zoom } = viewport;
  const [left, top] = [rect.x * zoom + x, rect.y * zoom + y];
  const spareWidth = board.width - rect.width * zoom;
  const side = Math.min(margins.side, spareWidth / 2);
  const lowestTop = board.height - Math.min(margins.bottom, board.height / 4) - rect.height * zoom;
  const within = (value: number, least: number, most: number): number => Math.max(least, Math.min(most, value));
  return panBy(viewport, within(left, side, spareWidth - side) - left, within(top, margins.top, lowestTop) - top);
};
