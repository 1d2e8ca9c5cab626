import type { NodeChange } from "@xyflow/react";
import { isSameData } from "#engine/shared/plain-data.ts";
import type { Position, Size } from "#engine/store/records/workspace-state.ts";
import type { Card } from "#ui/store/app-state.ts";
import { defaultCardHeight, defaultCardWidth } from "#ui/store/editing/tree-layout.ts";
import type { CanvasTurnNode, TurnNodeData } from "../../card/turn-node-data.ts";
import { joinRects, type Rect } from "../view-geometry.ts";
import type { BoardCards } from "./board-cards.ts";
import { cardName } from "./card-name.ts";
import { type CardToPlace, isSameSize, placeNewCards, rectAt } from "./place-new-cards.ts";

export interface BoardNode extends CanvasTurnNode {
  readonly status: Card["status"];
  /** Missing until the card has been on the page; on a large canvas the usual size stands in until then. */
  readonly measured: Size | undefined;
  /** The room that placement keeps for it. */
  readonly layoutSize: Size;
  /** What it covers, as far as that is known. */
  readonly rect: Rect;
}

/** In the order of the store's cards. */
export type BoardNodes = ReadonlyMap<string, BoardNode>;

/** The card that is being dragged or resized. Its node, not the store, knows where it is. */
export interface HeldCard {
  readonly id: string;
  readonly isLifted: boolean;
}

/** From so many cards on, only those in sight are put on the page. */
export const isLargeCanvas = (cards: { readonly size: number }): boolean => cards.size >= 80;

const defaultSize: Size = { width: defaultCardWidth, height: defaultCardHeight };
/** Still leaves the gap of neighbours between the card and the row below. */
export const tallestOrdinaryCard = defaultCardHeight + 32;

/**
 * A node for every card. Whatever has not changed keeps its identity: each node, its data, and the whole. `keyedId` names
 * the card that the keys are at.
 */
export const buildBoardNodes = (
  source: BoardCards,
  previous: BoardNodes,
  held: HeldCard | null,
  keyedId: string | null,
): BoardNodes => {
  const cards = [...source.cards.values()].map((card) => (card.id === held?.id ? asHeld(card, previous) : card));
  const isLarge = isLargeCanvas(source.cards);
  const roomFor = ({ id, size }: Card): Size => size ?? measuredRoom(previous.get(id)?.measured, isLarge);
  const positions = placeNewCards(
    cards.map((card) => toPlace(card, roomFor(card))),
    previous,
  );
  const parentIds = new Set(cards.map(({ parentId }) => parentId));

  const nodes = cards.map((card) => {
    const { id, parentId } = card;
    const data: TurnNodeData = {
      onPath: source.pathIds.has(id),
      isSelected: id === source.selectedId,
      isFlagged: source.flags[id] === true,
      isNewlyCompleted: source.unread.has(id),
      isLongPressDragging: id === held?.id && held.isLifted,
      hasKeys: id === keyedId,
      resized: card.size !== null,
      hasParent: parentId !== null && source.cards.has(parentId),
      hasChildren: parentIds.has(id),
    };
    const measured = previous.get(id)?.measured ?? (isLarge ? (card.size ?? defaultSize) : undefined);
    const place = { position: positions.get(id) ?? origin, layoutSize: roomFor(card), measured };
    return nodeFor(card, place, data, id === held?.id, previous.get(id));
  });
  return isSameList(nodes, [...previous.values()]) ? previous : new Map(nodes.map((node) => [node.id, node]));
};

const origin: Position = { x: 0, y: 0 };

const asHeld = (card: Card, nodes: BoardNodes): Card => {
  const node = nodes.get(card.id);
  if (!node) return card;
  const { position, width = defaultCardWidth, height } = node;
  return { ...card, position, size: height === undefined ? null : { width, height } };
};

/**
 * The cards of a large canvas are measured one by one as they come into sight. There an ordinary card keeps the room it
 * had before, so that its neighbours do not shift under the reader's eyes.
 */
const measuredRoom = (measured: Size | undefined, isLarge: boolean): Size =>
  !measured || (isLarge && measured.height <= tallestOrdinaryCard) ? defaultSize : measured;

const toPlace = ({ id, parentId, createdAt, position }: Card, size: Size): CardToPlace => ({
  id,
  parentId,
  createdAt,
  position,
  size,
});

const nodeFor = (
  card: Card,
  { position, layoutSize, measured }: Pick<BoardNode, "position" | "layoutSize" | "measured">,
  data: TurnNodeData,
  isHeld: boolean,
  previous: BoardNode | undefined,
): BoardNode => {
  const node: BoardNode = {
    id: card.id,
    type: "turn",
    domAttributes,
    ariaLabel: cardName(card, data),
    status: card.status,
    position,
    width: card.size?.width ?? defaultCardWidth,
    height: card.size?.height,
    measured,
    layoutSize,
    rect: rectAt(position, card.size ?? measured ?? defaultSize),
    zIndex: isHeld || data.hasKeys ? 2 : Number(data.isSelected),
    data: previous && isSameData(data, previous.data) ? previous.data : data,
  };
  return previous && isSameData(node, previous) ? previous : node;
};

/** The canvas component would have each card read out as a "node", in English alone. */
const domAttributes = { "aria-roledescription": undefined };

export const isSameList = <Item>(one: readonly Item[], other: readonly Item[]): boolean =>
  one.length === other.length && one.every((item, index) => item === other[index]);

/**
 * Takes in what the canvas component reports: measurements, and the steps of a drag or a resize. A card is measured
 * whenever it comes onto the page, mostly with no news: then the nodes stay the same, and no line is drawn anew.
 */
export const applyNodeChanges = (nodes: BoardNodes, changes: Iterable<NodeChange>): BoardNodes => {
  const changed = new Map<string, BoardNode>();
  for (const change of changes) {
    const node = changed.get(change.id) ?? nodes.get(change.id);
    if (!node) continue;
    const next = { ...node, ...changedFields(change) };
    if (isSameData(next, node)) continue;
    changed.set(node.id, { ...next, rect: rectAt(next.position, next.measured ?? node.rect) });
  }
  return changed.size === 0 ? nodes : new Map([...nodes, ...changed]);
};

const changedFields = (change: NodeChange): Partial<BoardNode> => {
  if (change.type === "position" && change.position) return { position: change.position };
  if (change.type !== "dimensions" || !change.dimensions) return {};
  return { measured: change.dimensions, ...(change.setAttributes && change.dimensions) };
};

/** Whether a card has turned out to need other room than placement kept for it. */
export const hasOutgrownItsRoom = (nodes: BoardNodes, { measured, layoutSize, data }: BoardNode): boolean =>
  !data.resized && !isSameSize(layoutSize, measuredRoom(measured, isLargeCanvas(nodes)));

export const boundsOf = (nodes: BoardNodes): Rect | null =>
  nodes.size === 0 ? null : Array.from(nodes.values(), ({ rect }) => rect).reduce(joinRects);
