import type { PlainObject } from "#engine/shared/plain-data.ts";
import { normalizeCommonsFilePageUrl } from "#engine/store/records/response-media.ts";
import { commonsFileTitle, nameOfFile } from "../commons-files.ts";
import { cleanMetadataText } from "../text/media-text.ts";
import type { SearchIntent } from "./openverse.ts";

/** A picture that may do, before anybody has looked at its file. */
export interface MediaCandidate {
  /** "c" and a number, by which the model names it. */
  readonly id: string;
  readonly kind: SearchIntent["kind"];
  /** For people. */
  readonly title: string;
  /** "File:" and the name. */
  readonly fileTitle: string;
  /** The catalogue's own record. */
  readonly result: PlainObject;
}

/** Null for what is not for everyone, not free, not of the kind, or found by a description that may say anything. */
export const buildMediaCandidate = (
  result: PlainObject,
  kind: MediaCandidate["kind"],
  index: number,
): MediaCandidate | null => {
  const pageUrl = normalizeCommonsFilePageUrl(result.foreign_landing_url);
  const fileTitle = pageUrl && commonsFileTitle(pageUrl, result.url);
  if (!fileTitle || !isForEveryone(result) || !isFound(result) || !isFree(result)) return null;
  const title = cleanMetadataText(nameOfFile(result.title), 100) ?? cleanMetadataText(nameOfFile(fileTitle), 100);
  return title && isOfKind(kind, result, fileTitle) ? { id: `c${index + 1}`, kind, title, fileTitle, result } : null;
};

const isForEveryone = ({ mature, unstable__sensitivity: sensitivity }: PlainObject): boolean =>
  mature === false && Array.isArray(sensitivity) && sensitivity.length === 0;

const isFound = ({ fields_matched: fields }: PlainObject): boolean =>
  !Array.isArray(fields) || fields.length === 0 || fields.some((field) => !/^description$/i.test(String(field)));

/** Those that may be shown by anyone, and for anything. */
const isFree = ({ license }: PlainObject): boolean =>
  /^(?:pdm|cc0|by|by-sa)$/i.test(cleanMetadataText(license, 32) ?? "");

const isOfKind = (kind: MediaCandidate["kind"], { filetype }: PlainObject, fileTitle: string): boolean => {
  const type = cleanMetadataText(filetype, 24)?.toLowerCase();
  return kind === "gif"
    ? (type === undefined || type === "gif") && /\.gif$/i.test(fileTitle)
    : type !== "gif" && /\.(?:jpe?g|png|svg)$/i.test(fileTitle);
};
