/*
 * Checks where the coach comes to rest over a card, and single steps on the way there when the
 * card jumps.
 */
import { expect, test } from "vitest";
import type { Spot } from "./areas.ts";
import { type RideSurroundings, rideAboveCard } from "./ride-above-card.ts";

const usable = { left: 0, top: 40, width: 390, height: 760 };
const size = { width: 340, height: 150 };
const withCardAt = (top: number, left = 30): RideSurroundings => ({
  usable,
  band: usable,
  card: { left, top, width: 340 },
});

const ride = (around: RideSurroundings, start: Spot, frames: number): readonly Spot[] =>
  Array.from({ length: frames }).reduce<readonly Spot[]>(
    (way) => [...way, rideAboveCard(around, size, way.at(-1) ?? start, 16)],
    [start],
  );

test("The coach glides over the card and then stands still", () => {
  // At rest the top is 500 - 150 - 20 = 330. About sixty frames bring the coach within 0.25 of it,
  // where a step lands exactly, so strict equality holds.
  const way = ride(withCardAt(500), { left: 12, top: 100 }, 120);
  expect(way.at(-1)).toEqual({ left: 30, top: 330 });
  expect(way.at(-2)).toEqual(way.at(-1));
  expect(way[1]?.top).toBeLessThan(150);
});

test("A card that shoots up pushes the coach, but not off the screen", () => {
  const start = { left: 30, top: 330 };
  // Easing alone would only reach about 308; the least gap forces 300 - 150 - 12 = 138.
  expect(rideAboveCard(withCardAt(300), size, start, 16)).toMatchObject({ top: 138 });
  // Too little room is left over this card, so the screen's edge wins: 40 + 12 = 52.
  expect(rideAboveCard(withCardAt(60), size, start, 16)).toMatchObject({ top: 52 });
  expect(ride(withCardAt(500, 900), start, 120).at(-1)).toMatchObject({ left: 38 });
});
