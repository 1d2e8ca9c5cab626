/*
 * Checks that an image sent as a file can be found again by the path its computer gives it, from
 * memory or from the stored descriptor. `fileOf` makes the descriptors and `pathOf` the matching
 * paths. Each test fills a cache of its own, so no state passes between them.
 */
import { expect, test } from "vitest";
import type { RemoteAttachment } from "#engine/context/attachments/agent-attachments.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { UploadPreviewCache } from "./upload-preview-cache.ts";

const image = new TextEncoder().encode("<svg >");

/**
 * The padded index brings the id to 36 characters, the length that the cache expects of an
 * upload's folder name.
 */
const fileOf = (index: number, fields: Partial<RemoteAttachment> = {}): RemoteAttachment => ({
  id: `b3c6b0de-6c0c-4d0a-8b68-${String(index).padStart(12, "0")}`,
  kind: "file",
  name: "tide chart.svg",
  mediaType: "application/octet-stream",
  size: image.length,
  sha256: "0".repeat(64),
  ...fields,
});

/**
 * Holds what `find` has to undo: backslashes, a name encoded as `tide%20chart.svg` and a trailing
 * `:12`.
 */
const pathOf = ({ id, name }: RemoteAttachment): string =>
  `C:\\work\\.mossferry-upload-a1\\${id}\\${encodeURIComponent(name)}:12`;

test("an image sent as a file is found at its place on the computer", async () => {
  const previews = new UploadPreviewCache();
  const file = fileOf(1);
  await previews.remember("ada", file, image);
  expect(previews.find("ada", pathOf(file))).toEqual({ file, preview: `data:image/svg+xml;base64,${btoa("<svg >")}` });
  // In turn: an unknown id, another name under a known id, no upload folder, an escape that cannot
  // be decoded, and nothing at all.
  const others = [pathOf(fileOf(2)), pathOf({ ...file, name: "b.svg" }), `/work/${file.id}/tide chart.svg`, "/%", ""];
  expect(others.map((path) => previews.find("ada", path))).toEqual(others.map(() => null));
  expect(previews.find("bob", pathOf(file))).toBeNull();
  const text = fileOf(3, { name: "a.txt" });
  await previews.remember("ada", text, new TextEncoder().encode("Hi"));
  expect(previews.find("ada", pathOf(text))).toBeNull();
});

test("the oldest of 33 previews is forgotten, but not that it was sent", async () => {
  const texts = new Map<string, string>();
  const store = {
    get: (key: string) => texts.get(key) ?? null,
    set: (key: string, text: string) => void texts.set(key, text),
  };
  const previews = new UploadPreviewCache(store);
  const files = Array.from({ length: 33 }, (_, index) => fileOf(index));
  for (const file of files) await previews.remember("ada", file, image);
  const hasPreview = files.map((file) => previews.find("ada", pathOf(file))?.preview !== undefined);
  expect(hasPreview).toEqual(files.map((_, index) => index > 0));
  // As after a restart.
  expect(new UploadPreviewCache(store).find("ada", pathOf(fileOf(0)))).toEqual({ file: fileOf(0) });
  // Stored text that does not parse has to count as an unknown upload, not throw.
  texts.set(`remote-upload-preview:ada:${fileOf(0).id}`, "{");
  expect(new UploadPreviewCache(store).find("ada", pathOf(fileOf(0)))).toBeNull();
});

test("previews take 64 MiB at most", async () => {
  const previews = new UploadPreviewCache();
  const large = new Uint8Array(13 * mebibyte);
  // These leading bytes get the otherwise zeroed buffer taken for an image; `remember` keeps
  // nothing else.
  large.set([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  const files = [fileOf(1, { size: large.length }), fileOf(2, { size: large.length })];
  // Both together need about 69 MiB, so keeping the second drops the first.
  for (const file of files) await previews.remember("ada", file, large);
  // Two bytes for each character of Base64: 35 MiB for one.
  expect(files.map((file) => previews.find("ada", pathOf(file))?.preview !== undefined)).toEqual([false, true]);
});
