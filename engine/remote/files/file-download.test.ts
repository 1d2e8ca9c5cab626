/*
 * Runs the download against streams made in memory, so that the size of each piece and the moment
 * of failure are under control. `streamOf` supplies the body and `httpOf` the fetch. Some tests go
 * through `downloadFile`, for its first report, failed responses and time limit; others call
 * `readBounded` directly, for its size rules.
 */
import { expect, test, vi } from "vitest";
import type { WebViewHttp } from "#engine/platform/platform.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import type { DeliveryProgress } from "#engine/shared/event-hub.ts";
import { downloadFile, readBounded } from "./file-download.ts";

/**
 * Makes one piece for each pull, so what the reader never asks for is never made. `cancel` runs
 * when the reader gives up early.
 */
const streamOf = (pieces: readonly (readonly number[])[], cancel?: () => void): ReadableStream<Uint8Array> => {
  const remaining = pieces.values();
  return new ReadableStream({
    pull: (controller) => {
      const { value, done } = remaining.next();
      if (done) controller.close();
      else controller.enqueue(Uint8Array.from(value));
    },
    cancel,
  });
};

const httpOf = (webViewFetch: typeof fetch): { readonly http: WebViewHttp } => ({
  http: { webViewFetch, webViewXhr: null, interceptedTarget: () => null },
});

test("each whole percent of a download is told once", async () => {
  const told: DeliveryProgress[] = [];
  const phone = httpOf(async () => new Response(streamOf([[1], [], [2, 3], [4]])));
  const bytes = await downloadFile(phone, "https://a/b", 4, (progress) => told.push(progress));
  expect([...bytes]).toEqual([1, 2, 3, 4]);
  // The first 0 comes from `downloadFile` before the request, the second from `readBounded`, which
  // keeps its own record of what it told. Then 1 of 4 bytes is 25; the empty piece leaves it at 25
  // and is not told; 3 bytes are 75.
  expect(told.map(({ phase, percent }) => `${phase} ${percent}`)).toEqual([
    "downloading 0",
    "downloading 0",
    "downloading 25",
    "downloading 75",
    "downloading 100",
  ]);
});

test("an empty file is complete at once", async () => {
  const onProgress = vi.fn();
  expect(await readBounded(streamOf([]), 0, onProgress)).toHaveLength(0);
  expect(onProgress.mock.calls).toEqual([[{ phase: "downloading", percent: 100 }]]);
});

// The last size is over the limit by one byte, and is refused before the stream is read.
test.each([
  ["one byte more than announced", [[1, 2], [3]], 2, "Transferred file size mismatch"],
  ["one byte less", [[1]], 2, "Transferred file size mismatch"],
  ["more than the phone takes", [[1]], 50 * mebibyte + 1, "Invalid file size"],
])("a file with %s is refused", async (_, pieces, size, message) => {
  await expect(readBounded(streamOf(pieces), size)).rejects.toThrow(message);
});

test("the rest of a refused file is not loaded", async () => {
  // With a size of 1, the first piece of two bytes is already too long, so the stream must be
  // cancelled with two pieces left.
  const cancel = vi.fn();
  await expect(readBounded(streamOf([[1, 2], [3], [4]], cancel), 1)).rejects.toThrow();
  expect(cancel).toHaveBeenCalled();
});

test("a download that fails says why, and one that hangs is ended", async () => {
  const refused = httpOf(async () => new Response(null, { status: 404 }));
  await expect(downloadFile(refused, "https://a/b", 1)).rejects.toThrow("文件下载失败 / File download failed");
  const lost = httpOf(() => Promise.reject(new TypeError("Load failed")));
  await expect(downloadFile(lost, "https://a/b", 1)).rejects.toThrow("Load failed");

  let ended = false;
  // The response arrives but its body never yields or closes, so only the limit of 5 ms can end
  // it. The signal must abort too, or the request would live on after the error.
  const hanging = httpOf(async (_, init) => {
    init?.signal?.addEventListener("abort", () => {
      ended = true;
    });
    return new Response(new ReadableStream());
  });
  await expect(downloadFile(hanging, "https://a/b", 1, undefined, 5)).rejects.toThrow(
    "文件下载超时，请检查网络后重试 / File download timed out; check your connection and retry",
  );
  expect(ended).toBe(true);
});
