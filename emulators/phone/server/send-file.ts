/*
 * Turns a request's path into a file below a folder, and streams that file. The first step works
 * on text alone and the second looks at the disk; a null from the first becomes a 404 in the
 * second.
 */
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { join, normalize, sep } from "node:path";
import { pipeline } from "node:stream/promises";
import { mediaType } from "./media-types.ts";

/** The file that a path names below the folder; null when it would lead out of it. */
export const fileBelow = (folder: string, path: string): string | null => {
  const decoded = decodedPath(path);
  if (decoded === null || decoded.includes("\0")) return null;
  // The leading slash lets normalize drop any ".." at the top: "/../../etc/passwd" becomes
  // "/etc/passwd" below the folder. Decoding must come first, or "%2e%2e%2f" would go unnoticed.
  const file = join(folder, normalize(`/${decoded}`));
  // With the separator, "/data/page2" does not count as below "/data/page".
  return file.startsWith(folder.endsWith(sep) ? folder : folder + sep) ? file : null;
};

const decodedPath = (path: string): string | null => {
  try {
    return decodeURIComponent(path);
  } catch {
    return null;
  }
};

export const sendFile = async (
  file: string | null,
  outgoing: ServerResponse,
  headers: Readonly<Record<string, string>> = {},
): Promise<void> => {
  const found = file ? await stat(file).catch(() => null) : null;
  if (!file || !found?.isFile()) {
    outgoing.writeHead(404, { "content-type": "text/plain" }).end("Not found");
    return;
  }
  outgoing.writeHead(200, {
    "content-type": mediaType(file),
    "content-length": found.size,
    "cache-control": "no-cache",
    "x-content-type-options": "nosniff",
    ...headers,
  });
  // The status has already been sent, so a failed read can only break the connection.
  await pipeline(createReadStream(file), outgoing).catch(() => outgoing.destroy());
};
