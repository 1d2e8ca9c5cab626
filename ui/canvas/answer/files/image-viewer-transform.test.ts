/*
 * Checks the fitting, the zoom limits and the finger gestures on plain numbers, without a page.
 */
import { expect, test } from "vitest";
import { fitImage, gestureStep, restingTransform, zoomAround } from "./image-viewer-transform.ts";

const stage = { width: 400, height: 800 };
const at = (x: number, y = 0) => ({ x, y });

test.each([
  [4_000, 10],
  [200, 8],
])("a picture of %i px fills the stage and zooms from there to %i times", (side, most) => {
  // A side of 4,000 is shrunk to a tenth, so its own pixels need 10 times; 200 is doubled, and the
  // minimum of 8 holds.
  const image = fitImage({ width: side, height: side }, stage);
  expect(image.size).toEqual({ width: 400, height: 400 });
  expect(zoomAround(image, restingTransform, 100, at(0)).scale).toBe(most);
  expect(zoomAround(image, { scale: 2, x: 50, y: 0 }, 0.1, at(30))).toMatchObject({ scale: 1, x: 0 });
});

test("a pinch keeps what lay between the fingers there, and a pan ends at the picture's edges", () => {
  const image = fitImage({ width: 1_000, height: 500 }, stage);
  const pinched = gestureStep(image, restingTransform, [at(40), at(60)], [at(30), at(90)]);
  // The spread grows from 20 to 60, the middle moves from 50 to 60.
  expect(pinched).toEqual({ scale: 3, x: 60 - 50 * 3, y: 0 });
  // -90 + 900 would be 810, but the edge is at (1,200 - 400) / 2 = 400.
  expect(gestureStep(image, pinched, [at(0)], [at(900, 900)])).toEqual({ scale: 3, x: 400, y: 0 });
});
