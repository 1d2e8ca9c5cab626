/*
 * Checks where the list goes and how high it is, using bare numbers instead of a page with a
 * layout. Each case names just the sides that it is about, because `toMatchObject` passes over the
 * rest.
 */
import { expect, test } from "vitest";
import { heightWithCutRow, type ListSurroundings, placeList } from "./select-placement.ts";

const view = { left: 0, top: 0, width: 390, height: 844 };
const at = (left: number, top: number, more: Partial<ListSurroundings> = {}): ListSurroundings => ({
  trigger: { left, top, width: 100, height: 44 },
  view,
  windowHeight: 844,
  safeTop: 0,
  safeBottom: 0,
  ...more,
});

// A trigger at 680 ends at 724, so the list starts at 728 and has 108 down to 836, enough for 98
// and 2 of borders. A home bar of 34 leaves only 74, so the list ends at 676 above the trigger and
// starts at 576.
test.each([
  ["below, as high as its content", at(20, 100), 98, { left: 20, top: 148, width: 220, height: 100 }],
  ["below while it fits, though there is more room above", at(20, 680), 98, { top: 728, height: 100 }],
  ["above when the home bar takes that room", at(20, 680, { safeBottom: 34 }), 98, { top: 576, height: 100 }],
  ["no higher than 280", at(20, 780), 900, { top: 496, height: 280 }],
  ["inside the right edge", at(290, 100), 98, { left: 162 }],
  [
    "inside a narrow, zoomed view",
    at(0, 100, { view: { ...view, left: 50, width: 200 } }),
    98,
    { left: 58, width: 184 },
  ],
  [
    "between notch and trigger",
    at(20, 250, { view: { ...view, height: 320 }, safeTop: 44 }),
    900,
    { top: 52, height: 194 },
  ],
  ["above a keyboard that covers the trigger", at(20, 780, { view: { ...view, height: 500 } }), 98, { top: 392 }],
  [
    "in a view scrolled past the trigger",
    at(20, 0, { view: { ...view, top: 400, height: 200 } }),
    900,
    { top: 408, height: 184 },
  ],
])("the list opens %s", (_, around, contentHeight, place) => {
  expect(placeList(around, contentHeight)).toMatchObject(place);
});

/**
 * The middles of these rows lie at 52, 96, 140 and so on, and the last row ends at 602.
 */
const rows = Array.from({ length: 13 }, (_, index) => ({ offsetTop: 30 + 44 * index, offsetHeight: 44 }));

// In a room of 270 the last middle that fits is 228. Opening at row 7 has to reach the middle of
// row 8 at 404, and the first middle near enough is 140, which gives 264.
test.each([
  ["as far as there is room", 270, 0, 228],
  ["in just that room", 272, 0, 272],
  ["not at all in less", 20, 0, 20],
  ["at both ends when it opens further down", 270, 7, 264],
  ["above when it opens at its end", 270, 12, 242],
])("half a row shows that the list goes on: %s", (_, room, opensAt, height) => {
  expect(heightWithCutRow(room, rows, opensAt)).toBe(height);
});
