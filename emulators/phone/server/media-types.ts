/*
 * Picks a content type from a file's name alone; the file itself is never opened.
 */
import { extname } from "node:path";

const byEnding: Readonly<Record<string, string>> = {
  ".css": "text/css; charset=utf-8",
  ".csv": "text/plain; charset=utf-8",
  ".gif": "image/gif",
  ".html": "text/html; charset=utf-8",
  ".jpeg": "image/jpeg",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json",
  ".md": "text/plain; charset=utf-8",
  ".mp3": "audio/mpeg",
  ".mp4": "video/mp4",
  ".pdf": "application/pdf",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".txt": "text/plain; charset=utf-8",
  ".wasm": "application/wasm",
  ".wav": "audio/wav",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
};

/**
 * Only the last ending counts, in any case: "a.min.JS" is looked up as ".js". A name without a
 * listed ending is sent as plain bytes.
 */
export const mediaType = (file: string): string => byEnding[extname(file).toLowerCase()] ?? "application/octet-stream";
