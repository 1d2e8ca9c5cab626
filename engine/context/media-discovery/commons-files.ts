import { normalizePublicHttpsUrl, parseUrl } from "#engine/shared/public-urls.ts";
import { cleanMetadataText } from "./text/media-text.ts";

/** "File:" and the name, from a file's page. A page that goes by its number does not say it; then the file's own address does. */
export const commonsFileTitle = (pageUrl: string, fileUrl: unknown): string | null => {
  const { pathname = "" } = parseUrl(pageUrl) ?? {};
  if (/^\/wiki\/File:/i.test(pathname)) return decodePath(pathname.slice("/wiki/".length));
  const file = normalizePublicHttpsUrl(fileUrl);
  const name = file && decodePath(new URL(file).pathname.split("/").at(-1) ?? "");
  return name ? `File:${name}` : null;
};

/** The same for all ways to write a file's title; null for any other text. */
export const commonsFileKey = (title: unknown): string | null => {
  const text = cleanMetadataText(title, 500);
  if (!text || !/^File:./i.test(text)) return null;
  return text.normalize("NFC").replaceAll("_", " ").replace(/ +/g, " ").trim().toLowerCase();
};

/** A title as a person would write it. Some of the catalogue's are a file's own, with all that belongs to it. */
export const nameOfFile = (title: unknown): string =>
  typeof title === "string"
    ? title
        .replace(/^\s*File:/i, "")
        .replace(/\.(?:jpe?g|png|svg|gif)$/i, "")
        .replaceAll("_", " ")
    : "";

const decodePath = (path: string): string | null => {
  try {
    return decodeURIComponent(path);
  } catch {
    return null;
  }
};
