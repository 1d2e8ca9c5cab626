import { expect, test } from "vitest";
import { validateCanvasPositions } from "./canvas-api.ts";

const position = { x: 1, y: -2 };
const size = { width: 300, height: 200 };

test("placements are taken without what else they carry", () => {
  const placements = [
    { id: "a", position: { ...position, z: 3 }, size: { ...size, depth: 1 }, measured: true },
    { id: "b", position: null, size: null },
    { id: "c", position },
  ];
  expect(validateCanvasPositions(placements)).toEqual([
    { id: "a", position, size },
    { id: "b", position: null, size: null },
    { id: "c", position },
  ]);
});

test.each([
  [{ id: "a", position }, "Invalid canvas positions"],
  [[null], "Invalid canvas position"],
  [[{ id: 1, position }], "Invalid canvas position"],
  [[{ id: "a" }], "Invalid canvas position"],
  [[{ id: "a", position: { x: Number.NaN, y: 0 } }], "Invalid canvas position"],
  [[{ id: "a", position, size: { width: 0, height: 200 } }], "Invalid canvas size"],
  [[{ id: "a", position, size: { width: 300, height: Number.POSITIVE_INFINITY } }], "Invalid canvas size"],
])("refuses %j", (placements, message) => {
  expect(() => validateCanvasPositions(placements)).toThrow(new Error(message));
});
