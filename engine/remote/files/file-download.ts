/*
 * Downloads a file of known size into one buffer, within a time limit. `downloadFile` makes the
 * request and passes the body to `readBounded`, which fills a buffer of exactly the announced size
 * and fails if the stream is longer or shorter. Both tell progress through the same callback.
 */
import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import type { Platform } from "#engine/platform/platform.ts";
import { webViewFetch } from "#engine/platform/web-view-http.ts";
import { withTimeout, yieldToPage } from "#engine/shared/async.ts";
import type { DeliveryProgress } from "#engine/shared/event-hub.ts";
import { createError } from "#engine/shared/failures.ts";
import { maxTransferBytes } from "../commands/envelope.ts";

export type ReportProgress = (progress: DeliveryProgress) => void;

/**
 * Covers the request and the reading of the body together, not each piece.
 */
const downloadLimitMs = 120_000;

/** Fetches a file whose size is known. */
export const downloadFile = async (
  { http }: Pick<Platform, "http">,
  url: string,
  size: number,
  onProgress?: ReportProgress,
  limitMs = downloadLimitMs,
): Promise<Uint8Array<ArrayBuffer>> => {
  onProgress?.({ phase: "downloading", percent: 0 });
  return withTimeout(
    async (signal) => {
      const response = await webViewFetch(http)(url, { signal });
      if (!response.ok) throw new Error("文件下载失败 / File download failed");
      if (!response.body) throw createError(remoteFailures.fileUnavailable);
      return readBounded(response.body, size, onProgress);
    },
    limitMs,
    "文件下载超时，请检查网络后重试 / File download timed out; check your connection and retry",
  );
};

/** All of a stream that must be as long as announced: no byte more is taken in, and none copied twice. */
export const readBounded = async (
  stream: ReadableStream<Uint8Array>,
  size: number,
  onProgress?: ReportProgress,
): Promise<Uint8Array<ArrayBuffer>> => {
  const reader = stream.getReader();
  let received = 0;
  // No real percent is -1, so the first report gets through even at 0.
  let reported = -1;
  const report = (): void => {
    const percent = size === 0 ? 100 : Math.floor((received * 100) / size);
    if (percent !== reported) onProgress?.({ phase: "downloading", percent });
    reported = percent;
  };
  try {
    // Checked inside the `try`, so that a bad size also cancels the stream, and before the buffer
    // is allocated with it.
    if (!Number.isSafeInteger(size) || size < 0 || size > maxTransferBytes)
      throw createError(remoteFailures.fileSizeInvalid);
    const bytes = new Uint8Array(size);
    report();
    for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
      // Must come before `set`, which throws a plain RangeError when a piece runs past the end of
      // the buffer.
      if (received + piece.value.length > size) throw createError(remoteFailures.transferSizeDiffers);
      bytes.set(piece.value, received);
      received += piece.value.length;
      report();
      await yieldToPage();
    }
    // A stream that ends early would otherwise leave zeros at the end of the buffer.
    if (received < size) throw createError(remoteFailures.transferSizeDiffers);
    return bytes;
  } catch (error) {
    // Not awaited, and its own failure is swallowed, so that the caller gets the first error at
    // once. It has to start before `finally` releases the lock, since a released reader can no
    // longer cancel.
    void reader.cancel().catch(() => undefined);
    throw error;
  } finally {
    reader.releaseLock();
  }
};
