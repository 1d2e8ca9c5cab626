import { expect, test } from "vitest";
import { dockFor, dockTop, keepInside } from "./floating-place.ts";

const phone = { left: 0, top: 0, width: 400, height: 800 };
const panel = { width: 300, height: 500 };

test.each([
  ["where there is room", { x: 50, y: 100 }, panel, phone, { x: 50, y: 100 }],
  ["beyond the lower right corner", { x: 900, y: 900 }, panel, phone, { x: 92, y: 292 }],
  ["above the keyboard, under which it was", { x: 50, y: 250 }, panel, { ...phone, height: 550 }, { x: 50, y: 42 }],
  ["with its head in sight, when it is too tall", { x: 50, y: 100 }, { ...panel, height: 900 }, phone, { x: 50, y: 8 }],
])("a panel stands %s", (_, wanted, size, seen, place) => {
  expect(keepInside(wanted, size, seen)).toEqual(place);
});

test("a panel is folded away at the nearer side, and the tab stays on the screen", () => {
  const dock = dockFor({ ...panel, left: 40, top: 780 }, phone.width);
  expect([dock.side, dockTop(dock, phone.height)]).toEqual(["left", 756]);
  expect(dockFor({ ...panel, left: 60, top: 0 }, phone.width).side).toBe("right");
});
