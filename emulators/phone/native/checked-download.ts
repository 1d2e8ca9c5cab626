/*
 * Streams a download into a draft beside the target and renames it once the checks pass. Bytes are
 * counted, hashed and reported on their way to disk, so the content is never held whole in memory.
 * Any failure rejects and removes the draft, leaving a file already at the target untouched.
 */
import { createHash } from "node:crypto";
import { createWriteStream, mkdirSync, renameSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import { pipeline } from "node:stream/promises";
import { PluginFailure } from "../bridge/plugin-calls.ts";
import type { PhoneNetwork } from "./http/phone-network.ts";

export interface ExpectedFile {
  readonly url: string;
  readonly sha256: string;
  /** Left out where the app does not know it beforehand. */
  readonly size?: number;
}

/** Downloads to a file that appears only once its size and digest are right. */
export const downloadChecked = async (
  network: PhoneNetwork,
  expected: ExpectedFile,
  file: string,
  onProgress: (received: number, total: number) => void,
): Promise<void> => {
  const response = await network({ url: expected.url, method: "GET", headers: {} });
  if (response.status !== 200) {
    response.body.destroy();
    throw new PluginFailure(`Download failed: HTTP ${response.status}`);
  }
  // Serves progress alone. It is 0 when neither the caller nor the server names a length, so
  // listeners must not divide by it blindly.
  const total = expected.size ?? Number(response.body.headers["content-length"] ?? 0);
  const digest = createHash("sha256");
  let received = 0;
  const draft = `${file}.part`;
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  try {
    const counted = async function* (pieces: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
      for await (const piece of pieces) {
        received += piece.length;
        // Stops an oversized body early: with 100 expected, pieces of 60 and 50 fail at 110,
        // before the second is written.
        if (expected.size !== undefined && received > expected.size) throw new PluginFailure("File size mismatch");
        digest.update(piece);
        onProgress(received, total);
        yield piece;
      }
    };
    await pipeline(response.body, counted, createWriteStream(draft, { mode: 0o600 }));
    if (expected.size !== undefined && received !== expected.size) throw new PluginFailure("File size mismatch");
    // The digest comes in lower-case hex, and the comparison is exact.
    if (digest.digest("hex") !== expected.sha256) throw new PluginFailure("File checksum mismatch");
    renameSync(draft, file);
  } finally {
    rmSync(draft, { force: true });
  }
};
