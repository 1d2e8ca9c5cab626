/*
 * Checks where the coach is placed and how large it may be, with plain numbers instead of a
 * rendered page. Small builders make a scene and its surroundings, which then go through
 * `coachWidth`, `coachMaxHeight` and `placeCoach`. Fixed cases pin exact positions and limits, and
 * a property at the end tries random windows and composers against the general rules.
 */
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import type { Area } from "#ui/shared/viewport.ts";
import type { GuideScene } from "../../guide-scene.ts";
import { gapBetween } from "./areas.ts";
import { type CoachSurroundings, coachMaxHeight, coachWidth, placeCoach } from "./coach-place.ts";

const scene: GuideScene = {
  stage: "compose",
  toolStep: 0,
  startCard: null,
  followupCard: null,
  branchCard: null,
  watchedCard: null,
  paused: false,
  questionPending: false,
  needsOpenCard: false,
  wrongCardSelected: false,
  activityGuided: false,
  searchGuided: false,
  detailVisible: false,
  canvasListVisible: false,
  drawerLayout: true,
  mobileLayout: true,
  extraSearchStep: true,
};

const area = (left: number, top: number, width: number, height: number): Area => ({ left, top, width, height });
const phone = area(0, 0, 390, 844);
const wide = area(0, 0, 1280, 860);

/**
 * Only the stage, the visibility of the list and the tool step are taken from the partial scene;
 * other fields given there have no effect. So the wide cases, too, run with `mobileLayout` set.
 * `rest` comes last and replaces the empty surroundings.
 */
const surroundings = (
  usable: Area,
  { stage, canvasListVisible = false, toolStep = 0 }: Partial<GuideScene>,
  rest: Partial<CoachSurroundings> = {},
): CoachSurroundings => ({
  scene: { ...scene, stage: stage ?? "compose", canvasListVisible, toolStep },
  usable,
  anchor: null,
  composer: null,
  visibleComposer: null,
  isTyping: false,
  scopes: [],
  reading: [],
  ...rest,
});

const size = { width: 340, height: 200 };
/**
 * One area serves as anchor, composer and visible composer, as when the composer is wholly in
 * view.
 */
const composer = (place: Area): Partial<CoachSurroundings> => ({
  anchor: place,
  composer: place,
  visibleComposer: place,
});

describe("the coach stands", () => {
  // Centred on the left edge of the phone: 396 + 26 = 422, half of 844.
  const tab = area(0, 396, 16, 52);
  const global = { scope: "global", area: area(8, 60, 300, 52) } as const;
  // The expected numbers follow from the coach's 340 by 200 and the distances kept. Above the
  // composer, 410 - 200 - 16 = 194; beside the panel, 860 - 340 - 16 = 504; at the foot of the
  // phone, 844 - 200 - 12 = 632. The swipe keeps 30: 396 - 200 - 30 = 166 above it, and 154 + 52 +
  // 30 = 236 below it where the low window has no room above.
  test.each<[string, CoachSurroundings, { readonly left: number; readonly top: number }]>([
    ["above the composer", surroundings(phone, {}, composer(area(12, 410, 366, 300))), { left: 12, top: 194 }],
    [
      "beside a composer in the panel",
      surroundings(wide, { stage: "followup" }, composer(area(860, 660, 420, 200))),
      { left: 504, top: 648 },
    ],
    [
      "beside the open list",
      surroundings(wide, { stage: "canvas-list", canvasListVisible: true }, { anchor: area(0, 0, 320, 860) }),
      { left: 336, top: 12 },
    ],
    [
      "at the foot of a list that fills the phone",
      surroundings(phone, { stage: "canvas-list", canvasListVisible: true }, { anchor: area(0, 0, 328, 844) }),
      { left: 12, top: 632 },
    ],
    [
      "above the swipe to the closed list",
      surroundings(phone, { stage: "canvas-list" }, { anchor: tab }),
      { left: 12, top: 166 },
    ],
    [
      "below it in a low window",
      surroundings(area(0, 0, 640, 460), { stage: "canvas-list" }, { anchor: area(0, 154, 16, 52) }),
      { left: 12, top: 236 },
    ],
    [
      "beside it on a phone that lies on its side",
      surroundings(area(0, 0, 844, 390), { stage: "canvas-list" }, { anchor: area(0, 169, 16, 52) }),
      { left: 462, top: 155 },
    ],
    [
      "below the hand that taps on the global entry",
      surroundings(phone, { stage: "search-box", canvasListVisible: true }, { anchor: global.area, scopes: [global] }),
      { left: 12, top: 148 },
    ],
    [
      "below the setting",
      surroundings(phone, { stage: "tools", toolStep: 6 }, { anchor: area(16, 400, 358, 44) }),
      { left: 16, top: 460 },
    ],
    [
      "clear of what is being read",
      surroundings(
        phone,
        { stage: "fork-wait" },
        { composer: area(0, 644, 390, 200), reading: [area(0, 300, 390, 344), area(0, 644, 390, 200)] },
      ),
      { left: 12, top: 88 },
    ],
  ])("%s", (_, around, expected) => {
    // With null there is no earlier spot to keep. Only left and top are compared, so width and
    // maximum height are left to the tests below.
    expect(placeCoach(around, size, null)).toMatchObject(expected);
  });
});

test("A coach that is clear of everything stays when the page moves a little", () => {
  const around = surroundings(phone, { stage: "fork-wait" }, { reading: [area(0, 300, 390, 544)] });
  expect(placeCoach(around, size, { left: 30, top: 60 })).toMatchObject({ left: 30, top: 60 });
  // From 93 the coach reaches down to 293, 7 away from the text at 300 and under the 8 that a
  // standing coach needs. From 60 it ends at 260 and may stay.
  expect(placeCoach(around, size, { left: 30, top: 93 })).not.toMatchObject({ left: 30, top: 93 });
});

test("Beside a keyboard the coach shrinks to its title, and leaves before it would cover the draft", () => {
  const inWindow = (height: number, isTyping: boolean) =>
    placeCoach(surroundings({ ...phone, height }, {}, { ...composer(area(12, 100, 366, 300)), isTyping }), size, null);
  // Above the composer remain 100 - 12 - 12 = 76, enough for the 64 needed while typing.
  expect(inWindow(420, true)).toMatchObject({ top: 12, maxHeight: 76 });
  // Without typing 80 are needed, so 76 is too little and the coach keeps its planned height, 420
  // - 24 = 396.
  expect(inWindow(420, false)).toMatchObject({ maxHeight: 396 });
  // Twenty pixels higher, the composer leaves 80 - 24 = 56 above it and 16 below, both under 64,
  // hence the height of 0.
  const low = surroundings({ ...phone, height: 420 }, {}, { ...composer(area(12, 80, 366, 300)), isTyping: true });
  expect(placeCoach(low, size, null).maxHeight).toBe(0);
});

test("The coach is as wide and as high as the window and the composer allow", () => {
  const widthIn = (width: number): number => coachWidth(surroundings({ ...phone, width }, {}));
  // The window's width less 12 on both sides, up to 340, which is reached at 364.
  expect([320, 360, 364, 1280].map(widthIn)).toEqual([296, 336, 340, 340]);
  const canvasEntry = { scope: "canvas", area: area(280, 300, 44, 44) } as const;
  const atActivity = { anchor: area(8, 60, 300, 52), scopes: [canvasEntry] };
  expect(coachWidth(surroundings(phone, { stage: "activity-box", canvasListVisible: true }, atActivity))).toBe(248);

  const heightAt = (usable: Area, place: Area): number => coachMaxHeight(surroundings(usable, {}, composer(place)));
  // Above the composer there is 300 - 12 - 16 = 272, more than below it. In the next case neither
  // side is high enough, so the window counts: 844 - 24 = 820. In the wide window the coach fits
  // beside the composer and may use the full 860 - 24 = 836.
  expect(heightAt(phone, area(12, 300, 366, 300))).toBe(272);
  expect(heightAt(phone, area(12, 100, 366, 700))).toBe(820);
  expect(heightAt(wide, area(440, 300, 400, 300))).toBe(836);
});

test("Whatever the window, the coach is all in it and off the composer, as long as one side has room for it", () => {
  const side = (least: number, most: number) => fc.integer({ min: least, max: most });
  const windows = fc.record({ left: side(0, 60), top: side(0, 60), width: side(320, 1400), height: side(300, 1200) });
  const share = fc.double({ min: 0, max: 1, noNaN: true });
  fc.assert(
    fc.property(
      windows,
      fc.tuple(share, share, share, share),
      side(100, 500),
      (usable, [x, y, w, h], naturalHeight) => {
        // The shares scale the composer between 280 by 100 and the whole window, then shift it
        // within what is left, so it lies inside the window for every draw.
        const width = 280 + w * (usable.width - 280);
        const height = 100 + h * (usable.height - 100);
        const place = area(
          usable.left + x * (usable.width - width),
          usable.top + y * (usable.height - height),
          width,
          height,
        );
        const around = surroundings(usable, {}, composer(place));
        const natural = { width: coachWidth(around), height: Math.min(naturalHeight, coachMaxHeight(around)) };
        const coach = placeCoach(around, natural, null);
        // The height is capped again, because the chosen side may allow less than was measured
        // before.
        const drawn = { ...coach, height: Math.min(naturalHeight, coach.maxHeight) };

        expect(drawn.left).toBeGreaterThanOrEqual(usable.left + 12);
        expect(drawn.top).toBeGreaterThanOrEqual(usable.top + 12);
        expect(drawn.left + drawn.width).toBeLessThanOrEqual(usable.left + usable.width - 12 + 0.001);
        expect(drawn.top + drawn.height).toBeLessThanOrEqual(usable.top + usable.height - 12 + 0.001);
        const roomBeside = Math.max(place.left - usable.left, usable.left + usable.width - place.left - width);
        const roomAbove = Math.max(place.top - usable.top, usable.top + usable.height - place.top - height);
        // A side counts as room from 160 + 2 * 12 = 184 across or 80 + 2 * 12 = 104 down. With
        // less, the coach may overlap the composer, and only the window's edges are checked.
        if (roomBeside >= 184 || roomAbove >= 104) expect(gapBetween(drawn, place)).toBeGreaterThanOrEqual(8);
      },
    ),
  );
});
