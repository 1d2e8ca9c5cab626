/*
 * Checks the layout of the tool notes by its properties rather than exact places: one note per
 * tool, close to it, with no overlaps and nothing off the screen. Only the fallback grid is held
 * to exact positions, as its rows follow from simple sums.
 */
import { describe, expect, test } from "vitest";
import type { Area } from "#ui/shared/viewport.ts";
import type { ToolBox } from "../guide-marks.ts";
import { areaAround, gapBetween, overlapOf } from "./areas.ts";
import { placeToolNotes, type ToolSurroundings } from "./tool-notes.ts";

const area = (left: number, top: number, width: number, height: number): Area => ({ left, top, width, height });

/** The composer at the foot of the detail panel on a phone: three buttons, the microphone, two selects. */
const phone: ToolSurroundings = {
  usable: area(0, 47, 390, 763),
  composer: area(0, 600, 390, 210),
  coach: { width: 340, height: 150 },
  tools: [
    { index: 0, area: area(12, 758, 80, 48) },
    { index: 1, area: area(96, 758, 130, 48) },
    { index: 2, area: area(12, 636, 48, 48) },
    { index: 3, area: area(60, 636, 48, 48) },
    { index: 4, area: area(108, 636, 48, 48) },
    { index: 5, area: area(280, 690, 48, 48) },
  ],
  noteHeights: Array.from({ length: 6 }, () => 44),
};

/** The same phone on its side: the panel takes the right half, and all but the microphone stand in one row. */
const onItsSide: ToolSurroundings = {
  ...phone,
  usable: area(0, 0, 844, 390),
  composer: area(445, 265, 399, 125),
  tools: [
    ...[449, 480, 530, 574, 618].map((left, index) => ({ index, area: area(left, 288, 31, 48) })),
    { index: 5, area: area(739, 337, 48, 48) },
  ],
};

/**
 * Looks the tool up by index, because the notes may come in another order than the tools.
 */
const ownTool = (around: ToolSurroundings, { index }: ToolBox): Area =>
  around.tools.find((tool) => tool.index === index)?.area ?? area(0, 0, 0, 0);

describe("the notes of the composer's tools", () => {
  // On its side, the phone takes the branch with the coach beside the notes: the grid would start
  // at 265 - 96 - 16 = 153, less than the 178 the coach needs above it, and the 445 left of the
  // composer is wide enough. The other cases keep the coach above.
  test.each([
    ["all six", phone],
    ["on a phone that lies on its side", onItsSide],
    ["without the microphone", { ...phone, tools: phone.tools.filter(({ index }) => index !== 5) }],
    [
      "in a wide panel",
      {
        ...phone,
        usable: area(0, 0, 1280, 860),
        composer: area(860, 640, 420, 220),
        tools: phone.tools.map((tool) => ({ ...tool, area: { ...tool.area, left: tool.area.left + 860 } })),
      },
    ],
  ])("%s: each is near its own tool, and nothing covers anything", (_, around) => {
    const { notes, coach: spot } = placeToolNotes(around);
    expect(notes.map(({ index }) => index).sort()).toEqual(around.tools.map(({ index }) => index));
    // Uses the drawn height, as a note's area can be as high as the tallest in its row.
    const drawn = notes.map((note) => ({ ...note.area, height: 44 }));
    const distances = notes.map((note, place) => gapBetween(drawn[place] ?? note.area, ownTool(around, note)));
    // The same limit beyond which the search rejects a spot.
    expect(Math.max(...distances)).toBeLessThanOrEqual(120);
    const coach = { ...spot, ...around.coach };
    const all = [...drawn, ...around.tools.map((tool) => tool.area), coach];
    // Compares each pair once, notes, tools and coach alike.
    const covered = all.flatMap((one, place) => all.slice(place + 1).map((other) => overlapOf(one, other)));
    expect(Math.max(...covered)).toBe(0);
    // The area around everything equals the usable one only if nothing sticks out of it.
    expect(areaAround([...all, around.usable])).toEqual(around.usable);
  });

  test("stand in two rows above the composer when there is no room beside the tools", () => {
    const tall = { ...phone, noteHeights: Array.from({ length: 6 }, () => 200) };
    const { notes } = placeToolNotes(tall);
    const tops = notes.map((note) => note.area.top);
    // This order shows that the grid was used, since notes placed at their tools come back sorted
    // by index.
    expect(notes.map(({ index }) => index)).toEqual([2, 3, 4, 0, 1, 5]);
    // The coach's room sets the first row: 47 + 150 + 28 = 225, lower than the 600 - 408 - 16 =
    // 176 that the composer would give. The second follows at 225 + 200 + 8 = 433.
    expect(tops).toEqual([225, 225, 225, 433, 433, 433]);
  });
});
