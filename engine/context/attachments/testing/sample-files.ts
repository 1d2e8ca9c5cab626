/** The smallest files that pass for what they are: headers with the sizes that matter, and nothing behind. */
const textBytes = (text: string): number[] => Array.from(text, (character) => character.charCodeAt(0));

/**
 * Highest byte first: 300 in two bytes gives 1, 44. Division rather than shifts keeps values from
 * 2 ** 31 up positive.
 */
const bigEndian = (value: number, bytes: number): number[] =>
  Array.from({ length: bytes }, (_, index) => Math.floor(value / 256 ** (bytes - 1 - index)) % 256);

/**
 * `size` is a minimum: a longer content is kept whole, and a shorter one is followed by zeros.
 */
const padded = (bytes: readonly number[], size: number): Uint8Array<ArrayBuffer> => {
  const file = new Uint8Array(Math.max(size, bytes.length));
  file.set(bytes);
  return file;
};

/**
 * The width lands at byte 16 and the height at byte 20, where the size reader looks. Without
 * padding the file has 24 bytes, the fewest that it accepts.
 */
export const pngFile = (width = 2, height = 2, size = 0): Uint8Array<ArrayBuffer> =>
  padded([...textBytes("\x89PNG\r\n\x1a\n\0\0\0\rIHDR"), ...bigEndian(width, 4), ...bigEndian(height, 4)], size);

/**
 * The length counts its own two bytes but not the marker: three bytes of content give 5.
 */
export const jpegSegment = (marker: number, content: readonly number[]): number[] => [
  0xff,
  marker,
  ...bigEndian(content.length + 2, 2),
  ...content,
];

/**
 * The height comes before the width, as the format has it.
 */
export const jpegFrame = (width: number, height: number): number[] =>
  jpegSegment(0xc0, [8, ...bigEndian(height, 2), ...bigEndian(width, 2), 3, 0, 0]);

export const jpegFile = (...segments: readonly (readonly number[])[]): Uint8Array<ArrayBuffer> =>
  padded([0xff, 0xd8, ...segments.flat()], 0);

export const pdfFile = (size = 0): Uint8Array<ArrayBuffer> => padded(textBytes("%PDF-1.7"), size);

/**
 * Text gives one byte per character, so it must stay within U+00FF.
 */
export const fileOf = (bytes: readonly (number | string)[]): Uint8Array<ArrayBuffer> =>
  padded(
    bytes.flatMap((part) => (typeof part === "string" ? textBytes(part) : [part])),
    0,
  );
