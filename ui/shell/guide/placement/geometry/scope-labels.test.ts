/*
 * Checks which spot around its box a label takes as obstacles are added, and that a second label
 * keeps clear of the first scope.
 */
import { expect, test } from "vitest";
import type { Area } from "#ui/shared/viewport.ts";
import { type LabelledScope, placeScopeLabels } from "./scope-labels.ts";

const area = (left: number, top: number, width: number, height: number): Area => ({ left, top, width, height });
const screen = area(0, 0, 390, 844);
const labelSize = { width: 60, height: 22 };
const global: LabelledScope = { scope: "global", area: area(100, 200, 200, 52), labelSize };

// Above is 200 - 22 - 4 = 174 and below is 200 + 52 + 4 = 256. With both taken, the label moves
// left to 100 - 60 - 6 = 34. When the whole screen is avoided, each spot covers equally much, and
// the tie goes to the first.
test.each<[string, LabelledScope, readonly Area[], { readonly left: number; readonly top: number }]>([
  ["above", global, [], { left: 240, top: 174 }],
  ["below, when something stands above", global, [area(100, 100, 200, 90)], { left: 240, top: 256 }],
  [
    "beside, when the coach stands below too",
    global,
    [area(100, 100, 200, 90), area(90, 260, 220, 100)],
    { left: 34, top: 200 },
  ],
  ["inside the screen", { ...global, area: area(340, 4, 46, 46) }, [], { left: 324, top: 54 }],
  ["where it covers least, and first of all above", global, [screen], { left: 240, top: 174 }],
])("A label stands %s", (_, scope, avoided, label) => {
  expect(placeScopeLabels(screen, [scope], avoided)).toEqual([{ scope: "global", area: scope.area, label }]);
});

test("Two labels make room for each other", () => {
  const canvas: LabelledScope = { scope: "canvas", area: area(250, 230, 50, 50), labelSize };
  // Above its own box the canvas label would start at 204, on the global box that ends at 230, so
  // it goes below, to 284.
  const [first, second] = placeScopeLabels(screen, [{ ...global, area: area(100, 200, 200, 30) }, canvas], []);
  expect([first?.label, second?.label]).toEqual([
    { left: 240, top: 174 },
    { left: 240, top: 284 },
  ]);
});
