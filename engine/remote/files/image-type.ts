import { encodeLargeBase64, mebibyte } from "#engine/shared/bytes.ts";
import { detectImageMediaType } from "#engine/store/records/attachment-content.ts";

/** Of an image that is shown straight from a computer, or from an upload. */
export const maxRemoteImageBytes = 16 * mebibyte;

/** The type of an image by its content; null for anything else, and for an image that is too large to show. */
export const sniffImageType = (bytes: Uint8Array): string | null => {
  if (bytes.length > maxRemoteImageBytes) return null;
  return detectImageMediaType(bytes) ?? (isSvg(bytes) ? "image/svg+xml" : null);
};

/** The image as an address that holds it, or null when it is none. */
export const imageDataUrl = async (bytes: Uint8Array): Promise<string | null> => {
  const type = sniffImageType(bytes);
  return type && `data:${type};base64,${await encodeLargeBase64(bytes)}`;
};

/** What may stand before the first element. Taken one by one: a pattern for all could take ages on a hostile text. */
const prologPart = /^(?:\s+|<\?xml\s.*?\?>|<!--.*?-->|<!DOCTYPE\s+svg\s[^[>]*>)/s;

const isSvg = (bytes: Uint8Array): boolean => {
  const decoder = new TextDecoder();
  // Most files are no text, and reading a large one takes long.
  if (!/^\s*(?:<|$)/.test(decoder.decode(bytes.subarray(0, 1_024)))) return false;
  let rest = decoder.decode(bytes);
  for (let part = prologPart.exec(rest); part; part = prologPart.exec(rest)) rest = rest.slice(part[0].length);
  return /^<svg[\s>]/.test(rest);
};
