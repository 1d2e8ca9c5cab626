/*
 * Checks where placeDialog puts the dialog and how much height it grants, for different windows,
 * insets, composers, notices and chosen positions. Each case overrides a few of the shared
 * surroundings, and the result is compared as left, top, width and available height.
 */
import { expect, test } from "vitest";
import { placeDialog } from "./dialog-placement.ts";

const phone = { left: 0, top: 0, width: 390, height: 800 };
const wide = { left: 0, top: 0, width: 1200, height: 900 };
const composer = { left: 0, top: 500, width: 390, height: 300 };
/**
 * Surroundings without any obstacle; a case replaces whole entries of these.
 */
const around = { safeArea: { top: 0, bottom: 0 }, position: null, naturalHeight: 400, composers: [], noticesBottom: 0 };

// On the phone, 390 less 16 on both sides leaves 358, and 64 + 708 ends 28 above the bottom. A
// composer at 500 cuts the height to 424, ending 12 above it, but a natural height of 425 no
// longer fits there and gets the full 708 again. A chosen place of 900, 900 is pulled back to 640,
// 500, where 560 by 400 just fits.
test.each([
  ["a phone", { visible: phone }, [16, 64, 358, 708]],
  ["a wide window", { visible: wide }, [624, 64, 560, 808]],
  ["notch and home bar", { visible: phone, safeArea: { top: 47, bottom: 34 } }, [16, 80, 358, 658]],
  ["a keyboard that has moved the page", { visible: { ...phone, top: 200, height: 450 } }, [16, 245, 358, 377]],
  ["a composer below", { visible: phone, composers: [composer] }, [16, 64, 358, 424]],
  ["questions too long for it", { visible: phone, composers: [composer], naturalHeight: 425 }, [16, 64, 358, 708]],
  ["notices above", { visible: phone, noticesBottom: 170 }, [16, 178, 358, 594]],
  ["notices that leave little room", { visible: { ...phone, height: 420 }, noticesBottom: 170 }, [16, 140, 358, 252]],
  ["a composer beside", { visible: wide, composers: [composer] }, [624, 64, 560, 808]],
  ["a place of its own", { visible: wide, position: { x: 40, y: 300 } }, [40, 300, 560, 600]],
  ["one beyond the corner", { visible: wide, position: { x: 900, y: 900 } }, [640, 500, 560, 400]],
  [
    "one under the notch",
    { visible: phone, safeArea: { top: 47, bottom: 34 }, position: { x: -9, y: 0 } },
    [0, 47, 358, 719],
  ],
  ["hardly any window", { visible: { ...phone, height: 47 } }, undefined],
  ["no room below the margins", { visible: { ...phone, height: 80 } }, undefined],
])("the dialog with %s", (_, surroundings, expected) => {
  // A case without expected numbers stands for no placement at all, which has to be null.
  const placement = placeDialog({ ...around, ...surroundings });
  expect(placement && [placement.left, placement.top, placement.width, placement.availableHeight]).toEqual(
    expected ?? null,
  );
});
