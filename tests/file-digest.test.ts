/*
 * Has a page work out the digest of five mebibytes, with workers at hand, missing, refusing to
 * start or failing to load, and compares it with the one from Node.
 */
import { createHash } from "node:crypto";
import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { launchBrowser } from "./browser.ts";
import type { FileTestPage } from "./file-page/main.ts";
import { openScriptPage } from "./script-page.ts";

let browser: Browser;

beforeAll(async () => {
  browser = await launchBrowser();
});

afterAll(() => browser.close());

/** Stands in the page, where the functions below run. */
declare const filePage: FileTestPage;

test.each([
  ["with a worker", ""],
  ["without workers", "delete globalThis.Worker"],
  ["where workers may not start", "globalThis.Worker = class { constructor() { throw new Error(); } }"],
  ["where workers fail", "URL.createObjectURL = () => 'blob:none'"],
])("a large file keeps its bytes while its digest is worked out %s", async (_, setUp) => {
  const page = await openScriptPage(browser, new URL("file-page/main.ts", import.meta.url));
  await page.evaluate(setUp);
  const size = 5 * 1_048_576;
  // Must stay the same filling as in `digestOf`. A `Uint8Array` keeps the low eight bits, so place
  // 255 holds 255 and place 256 holds 0.
  const sha256 = createHash("sha256")
    .update(Uint8Array.from({ length: size }, (_, index) => index))
    .digest("hex");
  expect(await page.evaluate((length) => filePage.digestOf(length), size)).toEqual({ sha256, isWhole: true });
});
