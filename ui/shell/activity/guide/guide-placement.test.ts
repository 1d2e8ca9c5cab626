/*
 * Checks the placement arithmetic on made-up windows, without a DOM. One group expects exact
 * positions for the coach beside a row; the other places buttons, notes and coach together and
 * expects that none of them overlap.
 */
import { expect, test } from "vitest";
import type { Area } from "#ui/shared/viewport.ts";
import { coachBox, type GuideRoom, placeActivityGuide, placeIconNotes } from "./guide-placement.ts";

const area = (left: number, top: number, width: number, height: number): Area => ({ left, top, width, height });

/**
 * Three buttons edge to edge, ending 14 before the right edge of the dialog: in `phone` they begin
 * at 232, 276 and 320.
 */
const buttonsOf = ({ left, top, width }: Area, size = 44): readonly Area[] =>
  [3, 2, 1].map((fromEnd) => area(left + width - 14 - fromEnd * size, top + 150, size, size));

const phone = { window: { width: 390, height: 844 }, insets: { top: 47, bottom: 34 }, dialog: area(12, 100, 366, 680) };
const tiny = { window: { width: 320, height: 640 }, insets: { top: 0, bottom: 0 }, dialog: area(12, 48, 296, 544) };
const low = { window: { width: 667, height: 375 }, insets: { top: 0, bottom: 0 }, dialog: area(94, 20, 480, 335) };
const wide = { window: { width: 1_280, height: 860 }, insets: { top: 0, bottom: 0 }, dialog: area(400, 90, 480, 680) };

const rowIn = (dialog: Area, top: number): Area => area(dialog.left, top, dialog.width, 120);

// The rows are 120 high, the coach 220, the margin 12. On the phone a row at 300 ends at 420, so
// the coach stands at 432. For a row at 560 it would end at 692 + 220 = 912, past the limit of 844
// - 34 = 810, so it goes to 560 - 12 - 220 = 328. In the low window even above gives -82, which is
// clamped to 12.
test.each<[string, Omit<GuideRoom, "anchor" | "controls" | "notes">, number, ReturnType<typeof placeActivityGuide>]>([
  ["below the row on a phone", phone, 300, { left: 20, top: 432 }],
  ["above it where there is no room below", phone, 560, { left: 20, top: 328 }],
  ["at the top of a window too low for both", low, 150, { left: 102, top: 12 }],
  ["left of the dialog in a wide window", wide, 300, { left: 48, top: 300 }],
])("the coach stands %s", (_, room, rowTop, expected) => {
  const full = { ...room, anchor: rowIn(room.dialog, rowTop), controls: buttonsOf(room.dialog), notes: [] };
  expect(placeActivityGuide(full, { width: coachBox(full).width, height: 220 })).toEqual(expected);
});

test.each([phone, tiny, wide])("the notes on the buttons and the coach keep clear of each other: $window", (room) => {
  const controls = buttonsOf(room.dialog, room === wide ? 32 : 44);
  // The last note is the tallest, so the middle one has to start below 66 and not below 50.
  const notes = placeIconNotes(room.dialog, controls, [50, 50, 66]);
  const full = { ...room, anchor: controls[0] ?? room.dialog, controls, notes };
  const { width } = coachBox(full);
  const coach = { ...placeActivityGuide(full, { width, height: 200 }), width, height: 200 };
  const all = [...controls, ...notes, coach];
  // Strict comparisons, because the buttons touch and that is no overlap.
  const overlaps = (one: Area, other: Area): boolean =>
    one.left < other.left + other.width &&
    other.left < one.left + one.width &&
    one.top < other.top + other.height &&
    other.top < one.top + one.height;
  expect(all.flatMap((one, index) => all.slice(index + 1).filter((other) => overlaps(one, other)))).toEqual([]);
});
