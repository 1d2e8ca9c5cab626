import { expect, test } from "vitest";
import { isCloseSwipe, isOpenSwipe, isSwipeCancel } from "./swipe-gestures.ts";

test.each([
  [5, 0, ""],
  [6, 5, "opens"],
  [6, -6, ""],
  [48, 23, "opens closes"],
  [48, -24, "opens"],
  [-12, 0, ""],
  [-13, 0, "cancels"],
  [0, 12, ""],
  [10, -13, "cancels"],
  [20, 13, "opens"],
])("%d along and %d across: %j", (along, across, meaning) => {
  const tests = Object.entries({ opens: isOpenSwipe, closes: isCloseSwipe, cancels: isSwipeCancel });
  expect(tests.flatMap(([name, holds]) => (holds(along, across) ? name : [])).join(" ")).toBe(meaning);
});
