import { commonsHost, wikimediaThumbHost, wikimediaUploadHost } from "#engine/shared/build-settings.ts";
import { clipUnits } from "#engine/shared/clip-text.ts";
import type { SourceLink } from "#engine/shared/event-hub.ts";
import { plainObject } from "#engine/shared/plain-data.ts";
import { normalizePublicHttpsUrl } from "#engine/shared/public-urls.ts";
import { parseSourceLinks } from "./source-links.ts";

/** A picture of an answer. Only files of one public collection are ever shown, each with its page there. */
export interface ResponseMediaItem {
  readonly kind: "image" | "gif";
  readonly url: string;
  /** The file's page, with author and licence. */
  readonly sourceUrl: string;
  readonly title?: string;
  readonly alt?: string;
  /** The words of the answer that the picture belongs to. */
  readonly placementAnchor?: string;
  /** A character offset into the answer. */
  readonly placementOffset?: number;
}

/** A source that carries a picture. Its `url` is the picture's page. */
export interface MediaSourceLink extends SourceLink {
  readonly imageUrl?: string;
  readonly mediaKind?: ResponseMediaItem["kind"];
  readonly mediaTitle?: string;
  readonly alt?: string;
  readonly mediaPlacementAnchor?: string;
  readonly mediaPlacementOffset?: number;
}

export const maxResponseMedia = 3;

/**
 * Stores an answer's pictures in its sources. A source that is a picture's page already takes the picture and keeps its
 * own title and place. Without any valid new picture, the stored ones are applied anew in clean form.
 */
export const mergeResponseMediaIntoSources = (sources: unknown, media: unknown): readonly MediaSourceLink[] => {
  const kept = parseSourceLinks(sources);
  const incoming = sanitizeResponseMedia(media);
  const merged: MediaSourceLink[] = kept.map(withoutMediaFields);
  const pages = merged.map((source) => normalizePublicHttpsUrl(source.url));
  for (const item of incoming.length > 0 ? incoming : responseMediaFromSources(kept)) {
    const match = pages.indexOf(item.sourceUrl);
    const index = match < 0 ? merged.length : match;
    merged[index] = withMedia(merged[index], item);
    // Each source takes one picture.
    pages[index] = null;
  }
  return merged;
};

export const responseMediaFromSources = (sources: unknown): readonly ResponseMediaItem[] =>
  sanitizeResponseMedia(
    (Array.isArray(sources) ? sources : []).map((source) => {
      const { url, title, alt, imageUrl, mediaKind, mediaTitle, ...placement } = plainObject(source);
      return {
        kind: mediaKind,
        url: imageUrl,
        sourceUrl: url,
        title: mediaTitle || title,
        alt,
        placementAnchor: placement.mediaPlacementAnchor,
        placementOffset: placement.mediaPlacementOffset,
      };
    }),
  );

/** The valid pictures of a list in normal form: at most three, each once, one of them a GIF. */
export const sanitizeResponseMedia = (value: unknown): readonly ResponseMediaItem[] => {
  const items: ResponseMediaItem[] = [];
  for (const entry of Array.isArray(value) ? value : []) {
    const item = sanitizeItem(entry);
    if (!item || items.some((taken) => taken.url === item.url || (taken.kind === "gif" && item.kind === "gif")))
      continue;
    items.push(item);
    if (items.length === maxResponseMedia) break;
  }
  return items;
};

/** One line of at most so many characters, or undefined when there is no text. */
export const cleanMediaText = (value: unknown, limit = 240): string | undefined => {
  if (typeof value !== "string") return undefined;
  const text = value.replace(controlCharacters, " ").replace(/\s+/g, " ").trim();
  return clipUnits(text, limit) || undefined;
};

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const controlCharacters = /[\u0000-\u001f\u007f]/g;

const commonsImageUrl = (value: unknown, kind: ResponseMediaItem["kind"]): string | null => {
  const url = publicUrlAt(value, fileHosts);
  if (!url?.pathname.startsWith("/wikipedia/commons/")) return null;
  return (kind === "gif" ? /\.gif$/i : /\.(?:jpe?g|png|svg)$/i).test(url.pathname) ? url.href : null;
};

const commonsPageUrl = (value: unknown): string | null => publicUrlAt(value, [commonsHost])?.href ?? null;

/** The page of a single file, by its name or its number. */
export const normalizeCommonsFilePageUrl = (value: unknown): string | null => {
  const url = publicUrlAt(value, [commonsHost]);
  if (!url || url.port || url.hash) return null;
  const byName = /^\/wiki\/File:[^/]/i.test(url.pathname) && !url.search;
  const byNumber = url.pathname === "/w/index.php" && /^\?curid=\d+$/.test(url.search);
  return byName || byNumber ? url.href : null;
};

/** A file with one of the extensions (".png"), without the tracking parameters that the collection adds. */
export const normalizeCommonsUploadUrl = (value: unknown, extensions: readonly string[]): string | null => {
  const url = publicUrlAt(value, fileHosts);
  if (!url || url.port || url.hash || !url.pathname.startsWith("/wikipedia/commons/")) return null;
  const path = url.pathname.toLowerCase();
  const parameters = [...url.searchParams];
  const known = parameters.every(
    ([name, text]) => Object.hasOwn(trackingValues, name) && trackingValues[name]?.includes(text),
  );
  const repeated = new Set(parameters.map(([name]) => name)).size < parameters.length;
  if (!extensions.some((extension) => path.endsWith(extension)) || !known || repeated) return null;
  url.search = "";
  return url.href;
};

const trackingValues: Readonly<Record<string, readonly string[]>> = {
  utm_source: [commonsHost],
  utm_campaign: ["imageinfo"],
  utm_content: ["original", "thumbnail"],
};

const sanitizeItem = (value: unknown): ResponseMediaItem | null => {
  const { kind, ...fields } = plainObject(value);
  if (kind !== "image" && kind !== "gif") return null;
  const url = commonsImageUrl(fields.url, kind);
  const sourceUrl = commonsPageUrl(fields.sourceUrl);
  if (!url || !sourceUrl) return null;
  const offset = fields.placementOffset;
  return withoutAbsent({
    kind,
    url,
    sourceUrl,
    title: cleanMediaText(fields.title),
    alt: cleanMediaText(fields.alt),
    placementAnchor: cleanMediaText(fields.placementAnchor),
    placementOffset: Number.isSafeInteger(offset) && (offset as number) >= 0 ? (offset as number) : undefined,
  });
};

const withMedia = (source: MediaSourceLink | undefined, item: ResponseMediaItem): MediaSourceLink => {
  const ownTitle = typeof source?.title === "string" && source.title.trim() ? source.title : undefined;
  const title = ownTitle ?? item.title;
  return withoutAbsent({
    ...source,
    url: item.sourceUrl,
    title,
    imageUrl: item.url,
    mediaKind: item.kind,
    mediaTitle: item.title,
    alt: item.alt ?? (item.title === title ? undefined : item.title),
    mediaPlacementAnchor: item.placementAnchor,
    mediaPlacementOffset: item.placementOffset,
  });
};

const withoutMediaFields = (source: MediaSourceLink): SourceLink => {
  const { imageUrl, mediaKind, mediaTitle, alt, mediaPlacementAnchor, mediaPlacementOffset, ...link } = source;
  return link;
};

const fileHosts: readonly string[] = [wikimediaUploadHost, wikimediaThumbHost];

const publicUrlAt = (value: unknown, hosts: readonly string[]): URL | null => {
  const url = normalizePublicHttpsUrl(value);
  const parsed = url === null ? null : new URL(url);
  return parsed && hosts.includes(parsed.hostname) ? parsed : null;
};

/** Absent fields are left out rather than kept as undefined, so that the record reads back from storage as it was. */
const withoutAbsent = <Fields extends object>(fields: Fields): Present<Fields> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Present<Fields>;

type Present<Fields> = { [Key in keyof Fields]: Exclude<Fields[Key], undefined> };
