/*
 * Frames cards in two made-up windows and compares the view to arrive at, the view to start from
 * and the path between two views. Cards are measured on the canvas, their surroundings in the
 * window, and views from the corner of the board.
 */
import { describe, expect, test } from "vitest";
import type { Rect, Viewport } from "../view-geometry.ts";
import { viewOnTheWay } from "./animate-viewport.ts";
import { frameCards, type Surroundings } from "./frame-cards.ts";

const card: Rect = { x: 0, y: 0, width: 340, height: 200 };
const below: Rect = { ...card, y: 280 };
const beside: Rect = { ...card, x: 388 };

/**
 * On the board the free area runs from y 200 to 560: the composer begins at 600, less its gap of
 * 12 and the 28 below the cards. Two cards are 480 high, so 360 / 480 gives the zoom of 0.75.
 */
const phone: Surroundings = {
  board: { x: 0, y: 24, width: 390, height: 800 },
  top: 224,
  bottom: 824,
  composer: { x: 0, y: 624, width: 390, height: 200 },
  minimap: null,
  coachHeight: null,
};
/**
 * With its gap of 12 the minimap begins at 676, 526 on the board. A card 340 wide must start at
 * 336 to stay left of it, and one 200 high at 326 to stay above.
 */
const wide: Surroundings = {
  board: { x: 300, y: 0, width: 900, height: 700 },
  top: 100,
  bottom: 700,
  composer: null,
  minimap: { x: 988, y: 538, width: 200, height: 150 },
  coachHeight: null,
};

const onScreen = ({ x, y, width, height }: Rect, { board }: Surroundings, view: Viewport): Rect => ({
  x: board.x + view.x + x * view.zoom,
  y: board.y + view.y + y * view.zoom,
  width: width * view.zoom,
  height: height * view.zoom,
});

describe("the view on the cards of the guide", () => {
  const away = { x: 0, y: 0, zoom: 0.5 };
  test.each<[string, readonly Rect[], Viewport, Surroundings, boolean, Viewport]>([
    ["stays where they are seen", [card], { x: 30, y: 210, zoom: 1 }, phone, false, { x: 30, y: 210, zoom: 1 }],
    ["moves no further than it must", [card], { x: 500, y: 0, zoom: 1 }, phone, false, { x: 30, y: 200, zoom: 1 }],
    [
      "zooms out above the composer",
      [card, below],
      { x: 30, y: 200, zoom: 1 },
      phone,
      false,
      { x: 30, y: 200, zoom: 0.75 },
    ],
    ["is enlarged to life size", [card, below], away, { ...phone, composer: null }, true, { x: 20, y: 200, zoom: 1 }],
    ["is not enlarged unasked", [card], away, phone, false, { x: 20, y: 200, zoom: 0.5 }],
    [
      "makes way for the minimap to the left",
      [card, below],
      { x: 500, y: 190, zoom: 1 },
      wide,
      false,
      { x: 336, y: 190, zoom: 1 },
    ],
    [
      "makes way for the minimap upwards",
      [card, beside],
      { x: 150, y: 450, zoom: 1 },
      wide,
      false,
      { x: 150, y: 326, zoom: 1 },
    ],
  ])("%s", (_, cards, viewport, around, enlarge, expected) => {
    const { target } = frameCards(cards, viewport, around, { enlarge, isFirst: false });
    expect(target.zoom).toBeCloseTo(expected.zoom);
    expect(target.x).toBeCloseTo(expected.x);
    expect(target.y).toBeCloseTo(expected.y);
  });

  test("begins below the line when the cards would come out from under the coach", () => {
    const viewport = { x: 30, y: 0, zoom: 1 };
    // The card's top is at 24 in the window, 200 above the line. That alone gives no start: the
    // framing must be the first, or the coach must reach the card, as 24 + 180 + 24 does.
    const startOf = (isFirst: boolean, coachHeight: number | null, top = 224) =>
      frameCards([card], viewport, { ...phone, top, coachHeight }, { enlarge: false, isFirst }).start;
    const start = startOf(true, null);
    expect(start && onScreen(card, phone, start).y).toBe(224);
    expect(startOf(false, 180)).toEqual(start);
    expect(startOf(false, null)).toBeNull();
    expect(startOf(true, null, 24)).toBeNull();
  });

  test("keeps what it goes to in sight on the way", () => {
    const target = { x: -600, y: 200, zoom: 0.25 };
    const start = { x: 30, y: 200, zoom: 1 };
    // Where a point lies on the board is a straight line from its first place to its last.
    const places = [0, 0.25, 0.5, 0.75, 1].map((share) => {
      const view = viewOnTheWay(start, target, share);
      return view.x + 4_000 * view.zoom;
    });
    expect(places[0]).toBe(4_030);
    expect(places.at(-1)).toBeCloseTo(400);
    // Sorting from high to low must change nothing: the point never turns back between 4030 and
    // 400.
    expect(places).toEqual(places.toSorted((one, other) => other - one));
  });
});
