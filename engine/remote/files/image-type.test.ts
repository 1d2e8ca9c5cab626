/*
 * Checks which content counts as an image, mainly what may stand before an SVG's first element,
 * and the size limit to the byte.
 */
import { expect, test } from "vitest";
import { mebibyte } from "#engine/shared/bytes.ts";
import { imageDataUrl, sniffImageType } from "./image-type.ts";

const bytesOf = (text: string): Uint8Array => new TextEncoder().encode(text);

// After `<svg` there must be a space or `>`, which rules out `<svg/>` and `<svgx>`. The 3,000
// spaces fill the first 1,024 bytes, so a blank start must not end the search.
test.each([
  ["GIF89a...", "image/gif"],
  ["GIF88a...", null],
  ["<svg/>", null],
  ["<svg>", "image/svg+xml"],
  ["<svgx>", null],
  [
    '\ufeff<?xml version="1.0"?>\n<!-- <svg> --><!DOCTYPE svg PUBLIC "-//W3C//DTD SVG 1.1//EN">\n<svg\n>',
    "image/svg+xml",
  ],
  [`${" ".repeat(3_000)}<svg >`, "image/svg+xml"],
  ['<!DOCTYPE svg [<!ENTITY a "b">]><svg>', null],
  ["<html><svg>", null],
])("%j is %j", (text, type) => expect(sniffImageType(bytesOf(text))).toBe(type));

test("an image is shown up to 16 MiB", async () => {
  const png = new Uint8Array(16 * mebibyte + 1);
  png.set([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  // Exactly 16 MiB, but without the first byte of the signature, so the content and not the size
  // is refused.
  expect(sniffImageType(png.subarray(1))).toBeNull();
  expect(sniffImageType(png.subarray(0, -1))).toBe("image/png");
  expect(sniffImageType(png)).toBeNull();
  expect(await imageDataUrl(png.subarray(0, 8))).toBe("data:image/png;base64,iVBORw0KGgo=");
});
