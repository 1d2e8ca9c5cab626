/*
 * Covers the cache's limits in number and size, the sharing of one load among callers, and what
 * becomes of a load that outlives its cache. The cache is a module variable, so it is emptied
 * before each test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { mebibyte } from "#engine/shared/bytes.ts";
import { evictCachedImage, getCachedImage, loadCachedImage, resetImageCache } from "./generated-image-cache.ts";

beforeEach(resetImageCache);

const load = (key: string, image: string | null = key) => loadCachedImage(key, async () => image);

test("the images used last are kept, as many as there is room for", async () => {
  for (let count = 0; count < 16; count += 1) await load(`${count}`);
  // Sixteen images fill the cache. Reading "0" moves it behind the others, so the seventeenth
  // pushes out "1".
  getCachedImage("0");
  await load("16");
  expect([getCachedImage("0"), getCachedImage("1"), getCachedImage("16")]).toEqual(["0", undefined, "16"]);

  // The limit is 32 Mi characters. One image of 20 Mi fits, but two do not, so everything older
  // than "larger" goes.
  const large = "a".repeat(20 * mebibyte);
  await load("large", large);
  await load("larger", `${large}b`);
  expect([getCachedImage("16"), getCachedImage("large"), getCachedImage("larger")?.length]).toEqual([
    undefined,
    undefined,
    large.length + 1,
  ]);
  // At 40 Mi characters it exceeds the limit alone: the caller still gets it, but it is not kept.
  expect(await load("largest", large + large)).toBe(large + large);
  expect(getCachedImage("largest")).toBeUndefined();
});

test("an image is loaded once for all who ask, and again after a failure", async () => {
  const transfer = vi.fn(async () => "image");
  await Promise.all([loadCachedImage("a", transfer), loadCachedImage("a", transfer)]);
  await loadCachedImage("a", transfer);
  expect(transfer).toHaveBeenCalledOnce();
  evictCachedImage("a");
  await expect(loadCachedImage("a", () => Promise.reject(new Error("Offline")))).rejects.toThrow("Offline");
  expect(await loadCachedImage("a", transfer)).toBe("image");
});

test("an image that arrives after an account switch is nobody's", async () => {
  const late = load("a");
  resetImageCache();
  expect([await late, getCachedImage("a")]).toEqual([null, undefined]);
});
