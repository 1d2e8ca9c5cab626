export interface ImageSize {
  readonly width: number;
  readonly height: number;
}

/** The size in pixels that an image's header names, read without decoding it; null when it cannot be found. */
export const readImageSize = (bytes: Uint8Array, mediaType: string): ImageSize | null => {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  return readers[mediaType]?.(view) ?? null;
};

type SizeReader = (view: DataView) => ImageSize | null;

const readPng: SizeReader = (view) =>
  view.byteLength >= 24 && tagAt(view, 12) === "IHDR"
    ? { width: view.getUint32(16), height: view.getUint32(20) }
    : null;

/** The first picture may reach beyond the screen that the header names; decoders then make room for all of it. */
const readGif: SizeReader = (view) => {
  if (view.byteLength < 10) return null;
  const screen = { width: view.getUint16(6, true), height: view.getUint16(8, true) };
  const picture = firstGifPicture(view);
  if (picture === null) return screen;
  return {
    width: Math.max(screen.width, view.getUint16(picture + 1, true) + view.getUint16(picture + 5, true)),
    height: Math.max(screen.height, view.getUint16(picture + 3, true) + view.getUint16(picture + 7, true)),
  };
};

/** Where the first picture's own header begins, behind the colours and the extensions. */
const firstGifPicture = (view: DataView): number | null => {
  const byteAt = (offset: number): number => (offset < view.byteLength ? view.getUint8(offset) : 0);
  const flags = byteAt(10);
  let offset = 13 + (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0);
  while (byteAt(offset) === 0x21) {
    offset += 2;
    while (byteAt(offset) > 0) offset += 1 + byteAt(offset);
    offset += 1;
  }
  return byteAt(offset) === 0x2c && offset + 9 <= view.byteLength ? offset : null;
};

const readWebp: SizeReader = (view) => {
  if (view.byteLength < 25) return null;
  const tag = tagAt(view, 12);
  if (tag === "VP8L" && view.getUint8(20) === 0x2f) {
    const bits = view.getUint32(21, true);
    return { width: 1 + (bits & 0x3fff), height: 1 + ((bits >>> 14) & 0x3fff) };
  }
  if (view.byteLength < 30) return null;
  if (tag === "VP8X") return { width: 1 + uint24(view, 24), height: 1 + uint24(view, 27) };
  const isKeyFrame = tag === "VP8 " && view.getUint16(23) === 0x9d01 && view.getUint8(25) === 0x2a;
  return isKeyFrame ? { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff } : null;
};

/**
 * Walks from segment to segment up to the frame header. Where the picture itself begins, it is too late. Decoders pass
 * over stray bytes between segments and over markers without content, so this does too: it must find the same header.
 */
const readJpeg: SizeReader = (view) => {
  const end = view.byteLength;
  let offset = 2;
  while (end - offset >= 9) {
    const marker = view.getUint8(offset) === 0xff ? view.getUint8(offset + 1) : 0;
    if (marker === 0 || marker === 0xff) offset += 1;
    else if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8)) offset += 2;
    else {
      const length = view.getUint16(offset + 2);
      if (marker === 0xd9 || marker === 0xda || length < 2 || offset + 2 + length > end) return null;
      if (frameMarkers.has(marker) && length >= 7) {
        return { width: view.getUint16(offset + 7), height: view.getUint16(offset + 5) };
      }
      offset += 2 + length;
    }
  }
  return null;
};

const frameMarkers = new Set([0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf]);

const readers: Readonly<Record<string, SizeReader>> = {
  "image/png": readPng,
  "image/gif": readGif,
  "image/webp": readWebp,
  "image/jpeg": readJpeg,
};

const tagAt = (view: DataView, offset: number): string =>
  String.fromCharCode(...[0, 1, 2, 3].map((index) => view.getUint8(offset + index)));

const uint24 = (view: DataView, offset: number): number =>
  view.getUint16(offset, true) + view.getUint8(offset + 2) * 0x10000;
