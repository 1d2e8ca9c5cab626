/*
 * Checks which form cards take at small zooms, and that their text stays readable there.
 */
import { expect, test } from "vitest";
import { cardZoomAt, farTextSize } from "./card-zoom-context.ts";

test("a view of a few branches on a phone shows their questions, that of a large canvas a map", () => {
  expect([cardZoomAt(0.22, false), cardZoomAt(0.22, true), cardZoomAt(0.14, false)]).toEqual(["far", "map", "map"]);
});

test("questions and what the keys show stay legible as the view recedes", () => {
  // Runs from 0.05 to 0.59; size times zoom is the size on screen.
  const zooms = Array.from({ length: 55 }, (_, index) => 0.05 + index / 100);
  expect(Math.min(...zooms.map((zoom) => farTextSize(zoom) * zoom))).toBeGreaterThan(8);
});
