/*
 * Lays blocks of given heights under each other, scrolls them by a given offset, and checks the
 * index that is picked.
 */
import { expect, test } from "vitest";
import { mostVisibleBlock } from "./most-visible-card.ts";

test.each<[string, readonly number[], number, number | undefined]>([
  ["no block", [], 0, undefined],
  ["all fits: the last", [300, 100], 0, 1],
  ["at the top: the first, however short", [50, 1_000, 50], 2, 0],
  ["at the end: the last, however short", [50, 1_000, 50], 598, 2],
  ["between: the one that fills most of the view", [400, 400, 400], 151, 1],
  ["equally seen: the one nearer to the middle", [900, 400, 400], 650, 1],
  ["equal in all: the earlier", [400, 400, 400], 150, 0],
])("%s", (_, heights, scrollTop, index) => {
  let bottom = -scrollTop;
  const blocks = heights.map((height, index) => {
    bottom += height;
    return { index, top: bottom - height, bottom };
  });
  // Adding the offset back gives the full height: 50, 1,000 and 50 make 1,100, so offset 598 is 2
  // px from the end.
  const view = { scrollTop, clientHeight: 500, scrollHeight: Math.max(500, bottom + scrollTop) };
  expect(mostVisibleBlock(blocks, view)?.index).toBe(index);
});
