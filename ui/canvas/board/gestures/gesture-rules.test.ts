/*
 * Tells notched wheels from trackpads by the numbers of a single turn, and checks which finger
 * movements throw the canvas and how fast.
 */
import { expect, test } from "vitest";
import { flickVelocity } from "./flick.ts";
import { isMouseWheel, type WheelTurn } from "./wheel-handler.ts";

test.each<[Partial<WheelTurn>, boolean]>([
  [{ deltaMode: 1, deltaY: 3, deltaX: 1 }, true],
  [{ deltaY: -120 }, true],
  [{ deltaY: 100, ctrlKey: true }, true],
  [{ deltaY: 53, wheelDeltaY: -120 }, true],
  [{ deltaY: 53, wheelDeltaY: -120, ctrlKey: true }, false],
  [{ deltaY: 100, deltaX: 1 }, false],
  [{ deltaY: 39, wheelDeltaY: -120 }, false],
  [{ deltaY: 0 }, false],
])("a turn of %o comes from a wheel with notches: %s", (turn, expected) => {
  expect(isMouseWheel({ deltaMode: 0, deltaX: 0, deltaY: 0, ctrlKey: false, ...turn })).toBe(expected);
});

// Each x comes 20 ms after the one before. The second row ends at 140 ms, so only the steps from
// 40 ms on count: 100 pixels in 100 ms give 1, and the early way back is forgotten.
test.each([
  ["a throw", [0, 20, 40, 60], 5, 1],
  ["a throw that began the other way", [100, 50, 0, 20, 40, 60, 80, 100], 5, 1],
  ["a wild throw", [0, 400, 800], 5, 5],
  ["a slow push", [0, 4, 8, 12, 16], 5, undefined],
  ["a throw, and a halt before letting go", [0, 20, 40, 60], 80, undefined],
  ["a trembling tap", [0, 8], 5, undefined],
  ["a single step", [50], 5, undefined],
])("%s leaves the canvas the right speed", (_, xs, halt, speed) => {
  const steps = xs.map((x, index) => ({ x, y: 0, time: index * 20 }));
  expect(flickVelocity(steps, (xs.length - 1) * 20 + halt)?.x).toBe(speed);
});
