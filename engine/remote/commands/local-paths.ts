import { mebibyte } from "#engine/shared/bytes.ts";

/**
 * Paths of files on a computer, as agents write them into their answers: POSIX or Windows paths, or file addresses, often
 * with the line that is meant.
 */

/** Of a Markdown file that is shown in the app. */
export const maxMarkdownBytes = 2 * mebibyte;

const longestPath = 4_096;

/** The path without query, anchor and source location such as ":12", ":12:3" or ":12-14". */
export const stripPathLocation = (path: string): string =>
  path
    .trim()
    .replace(/[?#].*$/s, "")
    .replace(/:\d+(?::\d+)?(?:-\d+(?::\d+)?)?$/, "");

/** Absolute or relative, but neither on the web nor in a network. */
export const isLocalFilePath = (path: string): boolean => {
  if (!path || path.length > longestPath || /[\0\r\n]/.test(path)) return false;
  const file = stripPathLocation(path);
  if (!file || file.startsWith("//") || file.startsWith("\\\\")) return false;
  return /^(?:file:\/\/(?:localhost)?\/|sandbox:\/|[a-z]:[/\\])/i.test(file) || !hasScheme(file);
};

const hasScheme = (path: string): boolean => /^[a-z][a-z0-9+.-]*:/i.test(path);

/** A name that every system can give a file. */
export const fileNameFromPath = (path: string): string => {
  const file = stripPathLocation(path);
  // biome-ignore lint/suspicious/noControlCharactersInRegex: no file name may hold them
  return lastSegment(decodePath(file) ?? file).replace(/[<>:"|?*\u0000-\u001f]/g, "_");
};

/** What follows the last slash or backslash. Names that stand for a folder are no file names. */
export const lastSegment = (path: string): string => {
  const name = path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1);
  return ["", ".", ".."].includes(name) ? "attachment" : name;
};

/** Null when the percent signs are no encoding. */
const decodePath = (path: string): string | null => {
  try {
    return decodeURIComponent(path);
  } catch {
    return null;
  }
};

export const isImagePath = (path: string): boolean =>
  isLocalFilePath(path) && /\.(?:png|jpe?g|gif|webp|svg)$/i.test(decodePath(stripPathLocation(path)) ?? "");

export const isMarkdownPath = (path: string): boolean =>
  isLocalFilePath(path) && /\.(?:md|markdown)$/i.test(fileNameFromPath(path));

/** Fails on a file that is too large to show and on one that is no UTF-8. */
export const decodeMarkdown = (bytes: Uint8Array): string => {
  if (bytes.length > maxMarkdownBytes) throw new Error("Markdown 文件超过 2 MB / Markdown preview limit is 2 MB");
  return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
};

/** Where a link leads that stands in the file at `basePath`. */
export const resolveRelativeLink = (link: string, basePath: string | null | undefined): string => {
  if (!basePath || !link || /^[#/\\]/.test(link) || !isLocalFilePath(link) || hasScheme(link)) return link;
  return stripPathLocation(basePath).replace(/[^/\\]*$/, "") + link;
};
