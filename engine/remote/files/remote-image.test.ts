/*
 * Checks `readRemoteImage` with mocked transfer, download and release: what it returns, which
 * copies it refuses, and when it reuses or removes one. `world` sets up the mocks around one valid
 * image, and its `read` can be called again to see what the previous call left behind. Call counts
 * tell a new transfer from a reused copy.
 */
import { expect, test, vi } from "vitest";
import { mebibyte, sha256Hex } from "#engine/shared/bytes.ts";
import type { TransferredFile } from "../commands/command-result.ts";
import { readRemoteImage } from "./remote-image.ts";

/**
 * Six bytes long; the cases below rely on that length.
 */
const image = new TextEncoder().encode("<svg >");
const sha256 = await sha256Hex(image);
const file: TransferredFile = { key: "ada/transfers/1/a.svg", name: "a.svg", size: image.length, sha256 };

const world = (handedOver: Partial<TransferredFile> = {}, content: Uint8Array<ArrayBuffer> = image) => {
  const release = vi.fn(async (_key: string) => undefined);
  const transfer = vi.fn(async () => ({ ...file, ...handedOver }));
  const download = vi.fn(async (_key: string) => content);
  // New for each world, so that no test meets a copy remembered from another, while all reads of
  // one world share it.
  const cacheKey = crypto.randomUUID();
  const read = (currentOwner = async (): Promise<string | null> => "ada") =>
    readRemoteImage("ada", currentOwner, transfer, download, { cacheKey, release });
  return { release, transfer, download, read };
};

test("an image is shown, and its copy in the cloud removed", async () => {
  const { read, release, transfer } = world();
  expect(await read()).toBe(`data:image/svg+xml;base64,${btoa("<svg >")}`);
  expect(release.mock.calls).toEqual([[file.key]]);
  // The copy was removed after the first read, so the second needs a new transfer.
  await read();
  expect(transfer).toHaveBeenCalledTimes(2);
});

const notAllowed = "Invalid image preview or image exceeds 16 MB";
// The last column tells whether the copy is removed. It is not when the key lies outside the
// account's own folder, since it could name another's file.
test.each<[string, Partial<TransferredFile>, string, boolean]>([
  ["another account's", { key: "bob/transfers/1/a.svg" }, notAllowed, false],
  ["outside its folder", { key: "ada/transfers/../a.svg" }, notAllowed, false],
  ["too large", { size: 16 * mebibyte + 1 }, notAllowed, true],
  ["without a digest", { sha256: sha256.toUpperCase() }, notAllowed, true],
  ["of another size", { size: 7 }, "图片下载不完整 / Image size mismatch", true],
  ["of another content", { sha256: "0".repeat(64) }, "图片校验失败 / Image checksum mismatch", true],
])("an image %s is refused", async (_, fields, message, released) => {
  const { read, release, transfer } = world(fields);
  await expect(read()).rejects.toThrow(message);
  // Read twice to show that a refused copy is not kept: the second read transfers again.
  await expect(read()).rejects.toThrow(message);
  // Never the same copy twice.
  expect([transfer.mock.calls.length, release.mock.calls.length]).toEqual([2, released ? 2 : 0]);
});

test("no other file passes for an image", async () => {
  // Also six bytes, and sent with its own digest, so size and checksum both pass and only the type
  // of the content is wrong.
  const text = new TextEncoder().encode("Hello!");
  await expect(world({ sha256: await sha256Hex(text) }, text).read()).rejects.toThrow(
    "This file is not a supported image",
  );
});

test("a failed download is tried again without another transfer, unless the copy is gone", async () => {
  const { read, transfer, download } = world();
  // An ordinary failure keeps the copy, so the next read downloads it again without a transfer.
  download.mockRejectedValueOnce(new Error("Load failed"));
  await expect(read()).rejects.toThrow("图片下载失败 / Image download failed: Load failed");
  // The code 404 counts as gone even as text and beside another `status`, so the read after this
  // one transfers again. The object has no message, hence "Network error".
  download.mockRejectedValueOnce({ statusCode: "404", status: 400 });
  await expect(read()).rejects.toThrow("图片下载失败 / Image download failed: Network error");
  expect(transfer).toHaveBeenCalledTimes(1);
  await read();
  expect(transfer).toHaveBeenCalledTimes(2);
});

test("an image of one account is never shown to the next", async () => {
  const { read, download, release } = world();
  // Each check of the owner takes the next name. The third finds "bob" when the download has
  // already been made, so the image is withheld and the copy is left alone.
  const owners = ["ada", "ada", "bob"].values();
  await expect(read(async () => owners.next().value ?? null)).rejects.toThrow("Account changed");
  expect([download.mock.calls.length, release.mock.calls.length]).toEqual([1, 0]);
});

test("a computer that cannot hand over the image says why", async () => {
  const { read, transfer } = world();
  // The reason given by the computer must survive behind the prefix, so that the user sees more
  // than a general failure.
  transfer.mockRejectedValueOnce(new Error("Offline"));
  await expect(read()).rejects.toThrow("电脑传图失败 / Computer transfer failed: Offline");
});
