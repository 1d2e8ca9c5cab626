/*
 * Turns a candidate from the catalogue into a picture that can be shown, or into null, by asking
 * the collection about the file itself. The first page of the answer must name the same file and
 * yield a credit line. Then an address is chosen: a scaled still if there is one, else the whole
 * file within its limits, or a narrower form of it where the page cannot tell its origin. Answers
 * are read as untyped objects, so a missing field ends in null at these checks.
 */
import { commonsHost } from "#engine/shared/build-settings.ts";
import { ownField, type PlainObject, plainObject } from "#engine/shared/plain-data.ts";
import {
  normalizeCommonsFilePageUrl,
  normalizeCommonsUploadUrl,
  type ResponseMediaItem,
} from "#engine/store/records/response-media.ts";
import { commonsFileKey, commonsFileTitle } from "../commons-files.ts";
import { readBoundedJson } from "../search/bounded-json.ts";
import type { MediaCandidate } from "../search/media-candidates.ts";
import { cleanMetadataText } from "../text/media-text.ts";
import { buildCommonsAttribution } from "./commons-attribution.ts";

/**
 * Asks the collection itself for the candidate's file. Null unless it is the very file, free, with a known author, and
 * small enough for a phone.
 */
export const verifyCommonsMedia = async (
  candidate: MediaCandidate,
  asking: Asking,
): Promise<ResponseMediaItem | null> => {
  const page = await askForFile(candidate, 1_280, asking);
  const info = firstOf(page.imageinfo);
  const sourceUrl = normalizeCommonsFilePageUrl(info.descriptionurl);
  // The title asked for, the title answered and the one in the page's address must share a key.
  // "File:Alcedo_atthis.jpg" and "File:alcedo atthis.jpg" both become "file:alcedo atthis.jpg"; a
  // renamed file differs.
  const keys = [candidate.fileTitle, page.title, sourceUrl && commonsFileTitle(sourceUrl, info.url)].map(
    commonsFileKey,
  );
  // Three nulls would equal each other, so null is refused by itself.
  if (!sourceUrl || keys.some((key) => key === null || key !== keys[0])) return null;
  const title = buildCommonsAttribution(candidate.title, plainObject(info.extmetadata));
  const { kind } = candidate;
  const scaled = kind === "image" ? scaledFile(info, stillTypes) : null;
  const whole = scaled ? null : wholeFile(info, kind);
  // The second request is made only for a whole file that passed its limits; when it yields no
  // address, the whole file stays in use.
  const url = whole && !tellsItsOrigin() ? ((await smallerFile(candidate, info, asking)) ?? whole) : (scaled ?? whole);
  return title && url ? { kind, url, sourceUrl, title, alt: candidate.title } : null;
};

/** How the collection is asked. */
interface Asking {
  readonly fetch: typeof fetch;
  readonly signal: AbortSignal;
}

/** What is known of the file, and of its form in about this width. */
const askForFile = async (
  { fileTitle }: MediaCandidate,
  width: number,
  { fetch, signal }: Asking,
): Promise<PlainObject> => {
  const response = await fetch(fileAddress(fileTitle, width), { headers: { Accept: "application/json" }, signal });
  // An error status counts as an empty record: it drops this candidate and does not end the run.
  if (!response.ok) return {};
  const { query } = plainObject(await readBoundedJson(response));
  // The run may have been stopped while the body was read.
  signal.throwIfAborted();
  return firstOf(plainObject(query).pages);
};

/**
 * The collection refuses whole files to pages that do not say where they are, but no scaled ones. On an iPhone the page has
 * no address that it could tell.
 */
const tellsItsOrigin = (): boolean => /^https?:$/.test(globalThis.location?.protocol ?? "https:");

/** Widths in which the collection keeps its files scaled. */
const narrowWidths = [960, 500, 330, 250, 120];

const smallerFile = async (candidate: MediaCandidate, info: PlainObject, asking: Asking): Promise<string | null> => {
  // The widths fall, so the first match is the widest form narrower than the file: 800 gives 500.
  // A file of 120 or less, or of unknown width, gives none.
  const width = narrowWidths.find((narrow) => narrow < Number(info.width));
  if (!width) return null;
  const page = await askForFile(candidate, width, asking);
  return scaledFile(firstOf(page.imageinfo), candidate.kind === "gif" ? [".gif"] : stillTypes);
};

const fileAddress = (title: string, width: number): string => {
  const parameters = new URLSearchParams({
    action: "query",
    format: "json",
    formatversion: "2",
    origin: "*",
    prop: "imageinfo",
    iiprop: "url|size|mime|extmetadata",
    iiextmetadatafilter: "Artist|LicenseShortName",
    iiurlwidth: String(width),
    titles: title,
  });
  return `https://${commonsHost}/w/api.php?${parameters}`;
};

const firstOf = (list: unknown): PlainObject => plainObject(Array.isArray(list) ? list[0] : undefined);

interface SizeLimit {
  readonly edge: number;
  readonly pixels: number;
}

/**
 * Both limits count: 3,072 by 1,953 fits, while 3,072 by 1,954 has too many pixels.
 */
const stillLimit: SizeLimit = { edge: 3_072, pixels: 6_000_000 };
const movingLimit: SizeLimit = { edge: 1_024, pixels: 1_000_000 };

const stillTypes = [".jpg", ".jpeg", ".png"];

const scaledFile = (
  { thumburl, thumbwidth, thumbheight }: PlainObject,
  extensions: readonly string[],
): string | null => {
  // The ending is that of the scaled form, not of the source: a scaled SVG is a PNG.
  const url = normalizeCommonsUploadUrl(thumburl, extensions);
  return url && fits(thumbwidth, thumbheight, stillLimit) ? url : null;
};

const wholeFile = ({ url, mime, size, width, height }: PlainObject, kind: ResponseMediaItem["kind"]): string | null => {
  const [limit, maxBytes] = kind === "gif" ? [movingLimit, 5_242_880] : [stillLimit, 4_194_304];
  const type = cleanMetadataText(mime, 64)?.toLowerCase() ?? "";
  const extensions = ownField(kind === "gif" ? gifExtensions : stillExtensions, type);
  const bytes = Number(size);
  // Written as a negation so that a size that is no number fails too.
  if (!extensions || !(bytes > 0 && bytes <= maxBytes) || !fits(width, height, limit)) return null;
  return normalizeCommonsUploadUrl(url, extensions);
};

type Extensions = Readonly<Record<string, readonly string[]>>;

const gifExtensions: Extensions = { "image/gif": [".gif"] };
const stillExtensions: Extensions = {
  "image/jpeg": [".jpg", ".jpeg"],
  "image/png": [".png"],
  "image/svg+xml": [".svg"],
};

const fits = (width: unknown, height: unknown, { edge, pixels }: SizeLimit): boolean => {
  // A missing side becomes NaN and fails the comparison with 0.
  const sides = [Number(width), Number(height)];
  return sides.every((side) => side > 0 && side <= edge) && sides.reduce((area, side) => area * side) <= pixels;
};
