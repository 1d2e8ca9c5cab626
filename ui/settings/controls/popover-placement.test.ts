import { expect, test } from "vitest";
import { placePopover } from "./popover-placement.ts";

const phone = { left: 0, top: 0, width: 390, height: 800 };
const zoomed = { left: 100, top: 300, width: 200, height: 400 };

test.each([
  ["below while it fits, though above is more room", [20, 600], 158, phone, { left: 20, top: 626, maxHeight: 158 }],
  ["above when it does not", [350, 600], 159, phone, { left: 34, top: 435, maxHeight: 578 }],
  ["cut to the greater room above", [0, 600], 900, phone, { left: 16, top: 16, maxHeight: 578 }],
  ["cut to the room below when both are equal", [20, 390], 900, phone, { left: 20, top: 416, maxHeight: 368 }],
  ["inside what is seen of a zoomed page", [250, 650], 900, zoomed, { left: 116, top: 316, maxHeight: 328 }],
] as const)("the popover stands %s", (_, [left, top], height, visible, place) => {
  expect(placePopover({ left, top, width: 20, height: 20 }, { width: 340, height }, visible)).toEqual(place);
});
