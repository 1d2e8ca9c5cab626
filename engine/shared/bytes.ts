import { yieldToPage } from "./async.ts";

export const mebibyte = 1_048_576;

/** Standard Base64, with padding. */
export const encodeBase64 = (bytes: Uint8Array): string => {
  let text = "";
  // In pieces: a call takes only so many arguments. Spreading them would take several times as long.
  for (let start = 0; start < bytes.length; start += 8_192) {
    text += Reflect.apply(String.fromCharCode, null, bytes.subarray(start, start + 8_192));
  }
  return btoa(text);
};

/** A multiple of three, so that no padding stands between the pieces. */
const pieceBytes = 3 * 32_768;

/** The same for a large file: the page can draw and take taps meanwhile. */
export const encodeLargeBase64 = async (bytes: Uint8Array): Promise<string> => {
  let text = "";
  for (let start = 0; start < bytes.length; start += pieceBytes) {
    await yieldToPage();
    text += encodeBase64(bytes.subarray(start, start + pieceBytes));
  }
  return text;
};

/** Fails on anything that is not Base64. */
export const decodeBase64 = (text: string): Uint8Array<ArrayBuffer> => {
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let index = 0; index < binary.length; index += 1) bytes[index] = binary.charCodeAt(index);
  return bytes;
};

/** The same for a large file, as pieces for a `Blob`: the page can draw and take taps meanwhile. */
export const decodeLargeBase64 = async (text: string): Promise<readonly Uint8Array<ArrayBuffer>[]> => {
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  const pieceLength = (pieceBytes / 3) * 4;
  for (let start = 0; start < text.length; start += pieceLength) {
    await yieldToPage();
    pieces.push(decodeBase64(text.slice(start, start + pieceLength)));
  }
  return pieces;
};

/** Base64 in the alphabet of URLs, without padding. */
export const base64Url = (bytes: Uint8Array): string =>
  encodeBase64(bytes).replaceAll("+", "-").replaceAll("/", "_").replaceAll("=", "");

export const decodeBase64Url = (text: string): Uint8Array<ArrayBuffer> =>
  decodeBase64(text.replaceAll("-", "+").replaceAll("_", "/"));

/** The SHA-256 digest as 64 lower-case hexadecimal digits. */
export const sha256Hex = async (bytes: Uint8Array<ArrayBuffer>): Promise<string> =>
  toHex(await crypto.subtle.digest("SHA-256", bytes));

export const toHex = (buffer: ArrayBuffer): string =>
  Array.from(new Uint8Array(buffer), (byte) => byte.toString(16).padStart(2, "0")).join("");
