import { clipUnits } from "#engine/shared/clip-text.ts";
import { plainObject } from "#engine/shared/plain-data.ts";
import { cleanMediaText } from "#engine/store/records/response-media.ts";
import { containsSensitiveText } from "./sensitive-text.ts";

/** One line of a catalogue's text without its markup, or undefined when there is none. */
export const cleanMetadataText = (value: unknown, limit = 240): string | undefined =>
  cleanMediaText(typeof value === "string" ? withoutTags(value) : value, limit);

/** Each "<" up to the next ">". Those behind the last ">" open nothing, and looking for their ends would take too long. */
export const withoutTags = (html: string): string => {
  const end = html.lastIndexOf(">") + 1;
  return html.slice(0, end).replace(/<[^>]*>/g, " ") + html.slice(end);
};

/** A text that may be sent to a search service; null for any other. What is cut off must not be sensitive either. */
export const sanitizeSearchQuery = (value: unknown): string | null => {
  const text = cleanMetadataText(value, Number.POSITIVE_INFINITY);
  const query = text && clipUnits(text, 160);
  return query && query.length >= 2 && !isSecret(text) ? query : null;
};

const maxAnchorLength = 240;

/** The words of an answer that a picture belongs to. A text too long to name one thing is none. */
export const sanitizePlacementAnchor = (value: unknown): string | undefined => {
  if (typeof value !== "string" || value.length > maxAnchorLength || isSecret(value)) return undefined;
  const text = cleanMetadataText(value, maxAnchorLength);
  return text && text.length >= 2 && !isSecret(text) ? text : undefined;
};

const isSecret = (text: string): boolean =>
  containsSensitiveText(text) || /\b(?:key|token)[-_][a-z0-9]{8,}/i.test(text);

export const sanitizeTermList = (value: unknown, limit: number): readonly string[] => {
  const terms: string[] = [];
  for (const entry of Array.isArray(value) ? value : []) {
    if (terms.length === limit) break;
    const term = sanitizeSearchQuery(entry);
    if (term && !terms.some((taken) => isSameTerm(taken, term))) terms.push(term);
  }
  return terms;
};

export const isSameTerm = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();

/** Two subjects at most, from a text such as "penguin; emperor penguin". */
export const splitSearchQueries = (text: string): readonly string[] => sanitizeTermList(text.split(/[;；]/), 2);

/** The words that tell one picture from another. */
export const tokenizeMediaText = (text: string): readonly string[] =>
  text
    .replace(/([a-z])(?=[A-Z])/g, "$1 ")
    .normalize("NFKD")
    .split(/[^\p{L}\p{N}]+/u)
    .flatMap((word) => {
      const token = word.toLowerCase();
      // The label of "Type A" is no article.
      const isWanted = /^[A-Z]$/.test(word) || !mediaStopWords.has(token);
      return token && isWanted && token.length <= 80 ? token : [];
    });

const mediaStopWords: ReadonlySet<string> = new Set(
  (
    "a an and animated animation detailed diagram for gif illustration image labelled labeled motion of photo " +
    "photograph picture process real sourced structure the view visual with"
  ).split(" "),
);

/** Catalogues give tags as texts or as objects with a name. */
export const mediaTagNames = (value: unknown): readonly string[] =>
  (Array.isArray(value) ? value : []).flatMap((tag) => cleanMetadataText(plainObject(tag).name ?? tag, 120) ?? []);
