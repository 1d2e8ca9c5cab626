/*
 * Tests the tree layout with small fixed shapes, with generated forests and with one very deep
 * chain. The fixed cases pin exact coordinates, while the generated ones check that no card is
 * lost and that the gaps are kept.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { type LayoutCard, layoutCardTree } from "./tree-layout.ts";

/** "a<b" is card b below card a, each younger than the one before. */
const cardsOf = (links: string): readonly LayoutCard[] =>
  links.split(" ").map((link, createdAt) => {
    // Reversing puts the card first: "r<a" gives "a" with parent "r", and a lone "r" has no
    // parent.
    const [id = "", parentId = null] = link.split("<").reverse();
    return { id, parentId, createdAt, size: id === "big" ? { width: 500, height: 300 } : null };
  });

// Cards without a size are 388 apart across and 280 down. In the first case the children stand at
// 0 and 388, so "r" is centred at 194. A missing parent makes a card a root, and a loop starts
// from its older card.
test.each([
  ["r r<a r<b", "r 194,0; a 0,280; b 388,280"],
  ["a b", "a 0,0; b 388,0"],
  ["big big<a", "big 0,0; a 80,380"],
  ["r r<a r<b a<c a<d c<e", "r 485,0; a 194,280; c 0,560; e 0,840; d 388,560; b 776,280"],
  ["b<a a<b", "a 0,0; b 0,280"],
  ["gone<a", "a 0,0"],
])("lays out %s", (links, places) => {
  // The cards go in backwards, so the expected order has to come from `createdAt`.
  const layout = [...layoutCardTree(cardsOf(links).toReversed())];
  expect(layout.map(([id, { x, y }]) => `${id} ${x},${y}`).join("; ")).toBe(places);
});

test("every card gets a place, and no two come closer than the gap", () => {
  // Ids reach 39 at most but parents reach 45, so missing parents, loops and cards that are their
  // own parent all occur.
  const sketch = fc.record({
    parent: fc.nat(45),
    width: fc.integer({ min: 260, max: 1000 }),
    height: fc.integer({ min: 150, max: 1200 }),
  });
  fc.assert(
    fc.property(fc.array(sketch, { maxLength: 40, size: "max" }), (sketches) => {
      const cards = sketches.map(({ parent, ...size }, at) => ({
        id: `${at}`,
        parentId: `${parent}`,
        createdAt: at,
        size,
      }));
      const layout = layoutCardTree(cards);
      expect(layout.size).toBe(cards.length);
      const boxes = cards.map(({ id, size }) => ({ x: 0, y: 0, ...layout.get(id), ...size }));
      // Tests one direction only, so the caller tries each pair both ways round. The 47.99 leaves
      // a hundredth for rounding in the horizontal gap.
      const apart = (one: (typeof boxes)[number], other: typeof one): boolean =>
        one.x + one.width + 47.99 <= other.x || one.y + one.height + 80 <= other.y;
      return boxes.every((one) => boxes.every((other) => one === other || apart(one, other) || apart(other, one)));
    }),
  );
});

test("a conversation of 20,000 turns is laid out as one column", () => {
  // The first card names "-1" as its parent, which does not exist, so it is the root. A walk that
  // called itself for each level would go 20,000 calls deep here.
  const cards = Array.from({ length: 20_000 }, (_, at) => ({ id: `${at}`, parentId: `${at - 1}`, createdAt: at }));
  expect(layoutCardTree(cards).get("19999")).toEqual({ x: 0, y: 19_999 * 280 });
});
