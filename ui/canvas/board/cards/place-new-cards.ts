import { compareText } from "#engine/shared/text-order.ts";
import type { Position, Size } from "#engine/store/records/workspace-state.ts";
import type { Rect } from "../view-geometry.ts";

export interface CardToPlace {
  readonly id: string;
  readonly parentId: string | null;
  readonly createdAt: number;
  /** Null while nobody has moved or arranged the card. */
  readonly position: Position | null;
  readonly size: Size;
}

/** Where a card stood the last time, and the size that was reckoned with then. */
export interface EarlierPlace {
  readonly position: Position;
  readonly layoutSize: Size;
}

const gapBelowParent = 80;
const gapBetween = 48;

/**
 * A position for every card: a new one hangs under its parent, and steps right until it has room. Nothing of this is
 * stored; the earlier places keep the cards steady until one of them changes its size.
 */
export const placeNewCards = (
  cards: readonly CardToPlace[],
  earlier: ReadonlyMap<string, EarlierPlace>,
): ReadonlyMap<string, Position> => {
  const hasLayoutChanged = cards.some(({ id, size }) => !isSameSize(size, earlier.get(id)?.layoutSize ?? size));
  const positions = new Map<string, Position>();
  for (const { id, position } of cards) {
    const fixed = position ?? (hasLayoutChanged ? undefined : earlier.get(id)?.position);
    if (fixed) positions.set(id, fixed);
  }
  if (positions.size === cards.length) return positions;

  const cardsById = new Map(cards.map((card) => [card.id, card]));
  const rectOf = (card: CardToPlace | undefined): Rect | undefined => {
    const position = card && positions.get(card.id);
    return position && rectAt(position, card.size);
  };
  const parentOf = ({ parentId }: CardToPlace) => (parentId === null ? undefined : cardsById.get(parentId));
  const occupied = cards.flatMap((card) => rectOf(card) ?? []).sort((one, other) => one.x - other.x);

  for (const first of cards.filter(({ id }) => !positions.has(id)).sort(byAge)) {
    // A set, so that cards naming each other as parents cannot loop.
    const chain = new Set<CardToPlace>();
    for (let card: CardToPlace | undefined = first; card; card = parentOf(card)) {
      if (positions.has(card.id) || chain.has(card)) break;
      chain.add(card);
    }
    for (const card of [...chain].reverse()) {
      const wanted = wantedPosition(card.size, rectOf(parentOf(card)), earlier.get(card.id)?.position);
      const position = stepRight(rectAt(wanted, card.size), occupied);
      positions.set(card.id, position);
      occupied.splice(occupied.findLastIndex(({ x }) => x <= position.x) + 1, 0, rectAt(position, card.size));
    }
  }
  return positions;
};

export const isSameSize = (one: Size, other: Size): boolean => one.width === other.width && one.height === other.height;

export const rectAt = ({ x, y }: Position, { width, height }: Size): Rect => ({ x, y, width, height });

const byAge = (one: CardToPlace, other: CardToPlace): number =>
  one.createdAt - other.createdAt || compareText(one.id, other.id);

const wantedPosition = (size: Size, parent: Rect | undefined, earlier: Position | undefined): Position => {
  if (!parent) return earlier ?? { x: 0, y: 0 };
  const top = parent.y + parent.height + gapBelowParent;
  if (earlier) return { x: earlier.x, y: Math.max(earlier.y, top) };
  return { x: parent.x + (parent.width - size.width) / 2, y: top };
};

/** `occupied` runs from left to right, so one sweep passes everything that is in the way. */
const stepRight = ({ x: start, y, width, height }: Rect, occupied: readonly Rect[]): Position => {
  let x = start;
  for (const other of occupied) {
    if (other.x >= x + width + gapBetween) break;
    const isLevel = y < other.y + other.height + gapBetween && y + height + gapBetween > other.y;
    if (isLevel) x = Math.max(x, other.x + other.width + gapBetween);
  }
  return { x, y };
};
