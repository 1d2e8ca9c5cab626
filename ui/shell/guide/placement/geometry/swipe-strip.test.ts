/*
 * Checks where the swipe strip lands for both kinds of swipe, how it gives way to the coach, and
 * when there is no strip at all.
 */
import { expect, test } from "vitest";
import type { Area } from "#ui/shared/viewport.ts";
import { placeSwipeStrip, type SwipeSurroundings } from "./swipe-strip.ts";

const area = (left: number, top: number, width: number, height: number): Area => ({ left, top, width, height });

/**
 * With the panel cut to the usable area, the strip can travel 760 - 24 - 80 = 656 from a top of
 * 52: 380 at half way, 544 at three quarters, 216 at one quarter.
 */
const phone: SwipeSurroundings = {
  usable: area(0, 40, 390, 760),
  screenLeft: 0,
  detail: area(0, 0, 390, 844),
  tab: area(0, 396, 16, 52),
  coach: null,
};

// A coach ending at 510 leaves 544 free; one ending at 650 does not, so 216 is next. The narrow
// panel gives 127 - 48 = 79, just under the least width of 80.
test.each<[string, Partial<SwipeSurroundings>, Area | null]>([
  ["in the middle of the panel", {}, area(75, 380, 240, 80)],
  ["below a coach that stands there", { coach: area(12, 330, 340, 180) }, area(75, 544, 240, 80)],
  ["above one that reaches further down", { coach: area(12, 330, 340, 320) }, area(75, 216, 240, 80)],
  ["beside one", { detail: area(200, 0, 190, 844), coach: area(0, 40, 220, 760) }, area(224, 380, 142, 80)],
  ["nowhere when the coach fills the panel", { coach: area(12, 60, 340, 720) }, null],
  ["nowhere in a narrow panel", { detail: area(263, 0, 127, 844) }, null],
  ["nowhere without the panel", { detail: null }, null],
])("The swipe that closes the detail panel is shown %s", (_, around, expected) => {
  expect(placeSwipeStrip("close-detail", { ...phone, ...around })).toEqual(expected);
});

test("The swipe to the canvas list begins at the edge of the screen, level with its tab", () => {
  expect(placeSwipeStrip("canvas-list", phone)).toEqual(area(0, 382, 219, 80));
  // The strip stays level with the tab even where that puts it above the usable area: 46 - 40 = 6.
  expect(placeSwipeStrip("canvas-list", { ...phone, tab: area(0, 20, 16, 52) })).toMatchObject({ top: 6 });
  expect(placeSwipeStrip("canvas-list", { ...phone, tab: null })).toBeNull();
});
