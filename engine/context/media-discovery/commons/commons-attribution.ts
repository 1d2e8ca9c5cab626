import { type PlainObject, plainObject } from "#engine/shared/plain-data.ts";
import { cleanMediaText } from "#engine/store/records/response-media.ts";
import { cleanMetadataText, withoutTags } from "../text/media-text.ts";

/**
 * The line under a picture: its title, author and licence. Null when the file may not be shown by everyone, or only with an
 * author whom nobody names.
 */
export const buildCommonsAttribution = (title: string, metadata: PlainObject): string | null => {
  const licence = freeLicence(plainObject(metadata.LicenseShortName).value);
  const author = authorName(plainObject(metadata.Artist).value);
  if (!licence || (!author && licence.startsWith("CC BY"))) return null;
  return [title, author, licence].filter(Boolean).join(" · ");
};

const freeLicence = (value: unknown): string | null => {
  const name = cleanMetadataText(value, 80)?.toUpperCase() ?? "";
  if (name === "PUBLIC DOMAIN") return "Public Domain";
  if (/^CC0(?: 1\.0)?$/.test(name)) return "CC0";
  return /^CC BY(?:-SA)?(?: \d+(?:\.\d+)?)?$/.test(name) ? name : null;
};

/** Written as markup, which may name many people. */
const authorName = (value: unknown): string | undefined => {
  const name = typeof value === "string" ? cleanMediaText(decodeEntities(withoutTags(value)), 500) : undefined;
  return name && name.length > 80 ? "Contributors listed on source" : name;
};

/** Those that the collection writes; it turns all other names into numbers. */
const namedCharacters: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  nbsp: " ",
};

const decodeEntities = (text: string): string =>
  text.replace(
    /&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z]{2,4}));/gi,
    (written: string, decimal?: string, hexadecimal?: string, name?: string) => {
      if (name) return namedCharacters[name.toLowerCase()] ?? written;
      const code = decimal ? Number(decimal) : Number.parseInt(hexadecimal ?? "", 16);
      return code <= 0x10ffff ? String.fromCodePoint(code) : written;
    },
  );
