/*
 * Runs the attachment store inside a real browser page, since decoding and scaling pictures needs
 * one, and checks the previews and the pictures meant for Claude. The helpers here only carry
 * arguments into the page and plain results back; photos travel as arrays of numbers. One page
 * serves all tests.
 */
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { AttachmentTestPage } from "./attachment-page/main.ts";
import { launchBrowser } from "./browser.ts";
import { openScriptPage } from "./script-page.ts";

let browser: Browser;
let page: Page;

beforeAll(async () => {
  browser = await launchBrowser();
  page = await openScriptPage(browser, new URL("attachment-page/main.ts", import.meta.url));
});

afterAll(() => browser.close());

/** Stands in the page, where the functions below run. */
declare const testPage: AttachmentTestPage;

const photoOf = (width: number, height: number): Promise<readonly number[]> =>
  page.evaluate((sides) => testPage.photoOf(...sides), [width, height] as const);

/**
 * A new id for each call keeps photos apart in the one store that the tests share.
 */
const previewOf = (bytes: readonly number[]): Promise<unknown> =>
  page.evaluate(([id, photo]) => testPage.previewOf(id, photo), [crypto.randomUUID(), bytes] as const);

/** Says, as phones do, that the camera was held upright. */
const heldUpright = ([start = 0, marker = 0, ...rest]: readonly number[]): readonly number[] => {
  const exif = [..."Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0"];
  // Puts the segment directly behind the first two bytes. Its length counts the two length bytes
  // too, and as the upper one is fixed at 0, the text may have 253 characters at most.
  return [start, marker, 0xff, 0xe1, 0, exif.length + 2, ...exif.map((character) => character.charCodeAt(0)), ...rest];
};

// The longer side is brought down to 1,600: 4,000 by 3,000 shrinks by 0.4 to 1,600 by 1,200. A
// side of 1 stays 1 instead of vanishing, and a small photo is not enlarged.
test.each([
  [4_000, 3_000, [1_600, 1_200]],
  [1_000, 1, [1_000, 1]],
  [1, 4_000, [1, 1_600]],
])("a photo of %i by %i pixels has a preview of %j", async (width, height, size) =>
  expect(await previewOf(await photoOf(width, height))).toEqual({ type: "image/webp", size }),
);

test("a photo taken upright has an upright preview", async () =>
  expect(await previewOf(heldUpright(await photoOf(4_000, 3_000)))).toEqual({
    type: "image/webp",
    size: [1_200, 1_600],
  }));

test("a damaged photo has none", async () => {
  const photo = await photoOf(300, 200);
  // Cuts the photo off where its picture data begins, so the headers still read well but there is
  // nothing to decode.
  const pictureStart = photo.findIndex((byte, index) => byte === 0xff && photo[index + 1] === 0xda);
  expect(await previewOf(photo.slice(0, pictureStart))).toBeNull();
});

// A height of 2,532 comes down to 2,000, and 1,170 × 2,000 / 2,532 gives 924. The last photo is
// small in pixels but padded to 4,000,000 bytes, so it keeps its sides and is still written anew.
test.each([
  [1_170, 2_000, 0, { size: [1_170, 2_000], isSame: true }],
  [1_170, 2_532, 0, { size: [924, 2_000], isSame: false }],
  [300, 200, 4_000_000, { size: [300, 200], isSame: false }],
])("Claude is sent a photo of %i by %i pixels and %i bytes as %j", async (width, height, bytes, expected) => {
  const photo = await photoOf(width, height);
  const sent = page.evaluate(([id, content, minBytes]) => testPage.sentToClaude(id, content, minBytes), [
    crypto.randomUUID(),
    photo,
    bytes,
  ] as const);
  expect(await sent).toEqual({ type: "image/jpeg", ...expected });
});
