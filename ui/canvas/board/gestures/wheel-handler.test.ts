/*
 * Checks by which units, sizes and fields of a turn a notched wheel is told from a trackpad.
 */
import { expect, test } from "vitest";
import { isMouseWheel, type WheelTurn } from "./wheel-handler.ts";

// 53 divides by neither 40 nor 50, so `wheelDeltaY` must decide, and it counts only without Ctrl.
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
