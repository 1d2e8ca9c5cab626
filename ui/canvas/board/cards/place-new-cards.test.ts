/*
 * Runs placeNewCards on small trees with exact expected places, then on random trees where no
 * placed card may touch another. The table gives each case its cards, the places they had earlier,
 * and the x and y each must get. The random test starts without earlier places, so it covers first
 * placement alone.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { rectsOverlap } from "../view-geometry.ts";
import { type CardToPlace, type EarlierPlace, placeNewCards, rectAt } from "./place-new-cards.ts";

const usual = { width: 340, height: 200 };

/**
 * Cards share one age unless a case sets it, so ties are settled by comparing ids.
 */
const card = (id: string, parentId: string | null, fields: Partial<CardToPlace> = {}): CardToPlace => ({
  id,
  parentId,
  createdAt: 0,
  position: null,
  size: usual,
  ...fields,
});

/**
 * Records the usual size as the earlier one. A card that now has another size counts as a layout
 * change, which makes every card without a position of its own be placed anew.
 */
const at = (x: number, y: number): EarlierPlace => ({ position: { x, y }, layoutSize: usual });

// The numbers follow from the usual size and the gaps: 200 + 80 puts a child at y 280, and 340 +
// 48 puts a neighbour at x 388. Under the widened parent, x is 100 + (500 - 340) / 2 = 180.
test.each<[string, CardToPlace[], Record<string, EarlierPlace>, Record<string, [number, number]>]>([
  [
    "the older answer hangs under its parent, the newer one beside it",
    [
      card("new", "root", { createdAt: 2 }),
      card("old", "root", { createdAt: 1 }),
      card("root", null, { createdAt: 3 }),
    ],
    {},
    { root: [0, 0], old: [0, 280], new: [388, 280] },
  ],
  [
    "a card is centred under a parent that was moved and widened",
    [card("root", null, { position: { x: 100, y: 50 }, size: { width: 500, height: 300 } }), card("child", "root")],
    {},
    { root: [100, 50], child: [180, 430] },
  ],
  [
    "a card stays when its parent is dragged away, even onto it",
    [card("root", null, { position: { x: 0, y: 270 } }), card("child", "root")],
    { root: at(0, 0), child: at(0, 280) },
    { root: [0, 270], child: [0, 280] },
  ],
  [
    "a parent that grows pushes its child down, and its neighbour aside",
    [card("a", null, { size: { width: 400, height: 300 } }), card("b", null), card("child", "a")],
    { a: at(0, 0), b: at(388, 0), child: at(7, 10) },
    { a: [0, 0], b: [448, 0], child: [7, 380] },
  ],
  [
    "cards that name each other as parents are placed all the same",
    [card("a", "b"), card("b", "a"), card("orphan", "gone")],
    {},
    { b: [0, 0], a: [0, 280], orphan: [388, 0] },
  ],
])("%s", (_, cards, earlier, expected) => {
  const positions = placeNewCards(cards, new Map(Object.entries(earlier)));
  expect(Object.fromEntries([...positions].map(([id, { x, y }]) => [id, [x, y]]))).toEqual(expected);
});

test("whatever the tree, no card that is placed comes to lie on another", () => {
  const between = (min: number, max: number) => fc.integer({ min, max });
  // Parents are picked by index, so a card may name itself, a later card or one that does not
  // exist.
  const shape = fc.record({
    parent: between(0, 30),
    size: fc.record({ width: between(260, 1000), height: between(80, 1200) }),
    position: fc.option(fc.record({ x: between(-900, 2000), y: between(-900, 2000) }), { freq: 2 }),
  });
  fc.assert(
    fc.property(fc.array(shape, { maxLength: 30, size: "max" }), (shapes) => {
      const cards = shapes.map(({ parent, ...fields }, index) => card(`${index}`, `${parent}`, fields));
      const positions = placeNewCards(cards, new Map());
      // A card left without a position fails here.
      const rectOf = ({ id, size }: CardToPlace) => rectAt(positions.get(id) ?? expect.unreachable(), size);
      // Cards with a given position may overlap each other, so only the others are checked.
      for (const placed of cards.filter(({ position }) => !position)) {
        // Each rectangle overlaps itself, hence the card alone is expected.
        expect(cards.filter((other) => rectsOverlap(rectOf(placed), rectOf(other)))).toEqual([placed]);
      }
    }),
  );
});
