import { groupBy } from "#engine/shared/group-by.ts";
import { compareText } from "#engine/shared/text-order.ts";
import type { Position, Size } from "#engine/store/records/workspace-state.ts";

/** Of a card that has neither a stored nor a measured size. */
export const defaultCardWidth = 340;
export const defaultCardHeight = 200;

const siblingGap = 48;
const rowGap = 80;

export interface LayoutCard {
  readonly id: string;
  readonly parentId: string | null;
  readonly createdAt: number;
  readonly size?: Size | null | undefined;
}

/** A card on its way to a place. `offset` is how far its centre lies from its parent's. */
interface Branch {
  readonly id: string;
  readonly parent: Branch | null;
  readonly children: Branch[];
  readonly depth: number;
  readonly size: Size;
  offset: number;
  contour: Contour;
}

/**
 * The outline of a subtree, level by level from its top. The first level's edges are measured from the subtree's centre,
 * every other's from the level above: so a whole subtree moves in one step, and a tree is laid out in linear time.
 */
interface Contour {
  readonly left: number;
  readonly right: number;
  readonly below: Contour | null;
}

/** The top left corner of each card in a tidy tree: children centred in a row below their parent, packed closely. */
export const layoutCardTree = (cards: readonly LayoutCard[]): ReadonlyMap<string, Position> => {
  const branches = walkTrees(cards);
  for (const branch of branches.toReversed()) branch.contour = outline(branch);
  placeInRow(branches.filter(({ parent }) => !parent));
  for (const branch of branches) branch.offset += branch.parent?.offset ?? 0;

  const tops = rowTops(branches);
  const leftOf = ({ offset, size }: Branch): number => offset - size.width / 2;
  const leftmost = branches.reduce((least, branch) => Math.min(least, leftOf(branch)), Infinity);
  return new Map(branches.map((branch) => [branch.id, { x: leftOf(branch) - leftmost, y: tops[branch.depth] ?? 0 }]));
};

/** Parents before children, older before younger. Cards that name each other as parents become trees of their own. */
const walkTrees = (cards: readonly LayoutCard[]): readonly Branch[] => {
  const ordered = cards.toSorted(
    (first, second) => first.createdAt - second.createdAt || compareText(first.id, second.id),
  );
  const ids = new Set(cards.map(({ id }) => id));
  const childrenByParent = groupBy(ordered, ({ parentId }) =>
    parentId !== null && ids.has(parentId) ? parentId : null,
  );
  const branches = new Map<string, Branch>();
  for (const root of [...(childrenByParent.get(null) ?? []), ...ordered]) {
    // No recursion: one conversation may be thousands of cards deep.
    const waiting: [LayoutCard, Branch | null][] = [[root, null]];
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const [card, parent] = next;
      if (branches.has(card.id)) continue;
      const branch = newBranch(card, parent);
      branches.set(card.id, branch);
      parent?.children.push(branch);
      for (const child of childrenByParent.get(card.id)?.toReversed() ?? []) waiting.push([child, branch]);
    }
  }
  return [...branches.values()];
};

const newBranch = ({ id, size: given }: LayoutCard, parent: Branch | null): Branch => {
  const size = given ?? { width: defaultCardWidth, height: defaultCardHeight };
  const contour = { left: -size.width / 2, right: size.width / 2, below: null };
  return { id, parent, children: [], depth: parent ? parent.depth + 1 : 0, size, offset: 0, contour };
};

/** Centres the children below the card, and returns the contour of them all. */
const outline = ({ children, contour: { left, right } }: Branch): Contour => {
  const row = placeInRow(children);
  const middle = (children.at(-1)?.offset ?? 0) / 2;
  for (const child of children) child.offset -= middle;
  return { left, right, below: row && moved(row, -middle - left, -middle - right) };
};

/** Sets each one's offset from the first, and returns the contour of the row. */
const placeInRow = (branches: readonly Branch[]): Contour | null => {
  let row: Contour | null = null;
  for (const branch of branches) {
    branch.offset = row ? contourDistance(row, branch.contour, siblingGap) : 0;
    row = row ? mergeContours(row, moved(branch.contour, branch.offset, branch.offset)) : branch.contour;
  }
  return row;
};

const moved = ({ left, right, below }: Contour, leftBy: number, rightBy: number): Contour => ({
  left: left + leftBy,
  right: right + rightBy,
  below,
});

/** The rest of the contour, measured from where this level is measured. */
const nextLevel = ({ left, right, below }: Contour): Contour | null => below && moved(below, left, right);

/** The levels that both have, side by side. */
function* commonLevels(first: Contour, second: Contour): Generator<readonly [Contour, Contour]> {
  let levels: readonly [Contour | null, Contour | null] = [first, second];
  while (levels[0] && levels[1]) {
    yield [levels[0], levels[1]];
    levels = [nextLevel(levels[0]), nextLevel(levels[1])];
  }
}

/** How far the second must move to the right. Neighbouring levels count too, so that the lines between cards stay free. */
const contourDistance = (first: Contour, second: Contour, gap: number): number => {
  let distance = -Infinity;
  for (const [onLeft, onRight] of commonLevels(first, second)) {
    const right = onLeft.right + Math.max(0, onLeft.below?.right ?? 0);
    const left = onRight.left + Math.min(0, onRight.below?.left ?? 0);
    distance = Math.max(distance, right + gap - left);
  }
  return distance;
};

const mergeContours = (first: Contour, second: Contour): Contour => {
  let merged: Contour | null = null;
  for (const [one, other] of [...commonLevels(first, second)].reverse()) {
    const left = Math.min(one.left, other.left);
    const right = Math.max(one.right, other.right);
    const below: Contour | null = merged ?? nextLevel(one) ?? nextLevel(other);
    merged = { left, right, below: below && moved(below, -left, -right) };
  }
  return merged ?? first;
};

const rowTops = (branches: readonly Branch[]): readonly number[] => {
  const heights: number[] = [];
  for (const { depth, size } of branches) heights[depth] = Math.max(heights[depth] ?? 0, size.height);
  const tops = [0];
  for (const height of heights) tops.push((tops.at(-1) ?? 0) + height + rowGap);
  return tops;
};
