import type { FileEntry } from "@zip.js/zip.js";

const storedMethod = 0;
const deflatedMethod = 8;
/** "PK", 3, 4. */
const localHeaderMark = 0x04034b50;
const localHeaderBytes = 30;

/**
 * A file's content, of just the size that the archive's directory names. It may stand in `room`, which must be as large,
 * and is then to be read before the next file comes there.
 *
 * The zip library could unpack it too, but sets up so much for each file that a repository of many small ones would take
 * several times as long and more memory.
 */
export const unpackEntry = async (
  zip: Uint8Array<ArrayBuffer>,
  entry: FileEntry,
  room: Uint8Array,
): Promise<Uint8Array> => {
  const packed = packedContent(zip, entry);
  const size = entry.uncompressedSize;
  if (entry.compressionMethod === deflatedMethod) return await inflate(packed, room.subarray(0, size));
  if (entry.compressionMethod === storedMethod && packed.length === size) return packed;
  throw new Error("Unsupported compression, or a wrong size");
};

/** It follows a header of its own, whose name and further fields may be longer than those in the directory. */
const packedContent = (
  zip: Uint8Array<ArrayBuffer>,
  { offset, compressedSize }: FileEntry,
): Uint8Array<ArrayBuffer> => {
  const header = new DataView(zip.buffer, zip.byteOffset + offset, localHeaderBytes);
  if (header.getUint32(0, true) !== localHeaderMark) throw new Error("No file where the directory says");
  const start = offset + localHeaderBytes + header.getUint16(26, true) + header.getUint16(28, true);
  return zip.subarray(start, start + compressedSize);
};

/** Of each piece the browser unpacks everything at once, however much that is. */
const pieceBytes = 16_384;

const inflate = async (packed: Uint8Array<ArrayBuffer>, content: Uint8Array): Promise<Uint8Array> => {
  const { writable, readable } = new DecompressionStream("deflate-raw");
  const writer = writable.getWriter();
  const reader = readable.getReader();
  const feed = async (): Promise<void> => {
    for (let start = 0; start < packed.length; start += pieceBytes) {
      await writer.write(packed.subarray(start, start + pieceBytes));
    }
    await writer.close();
  };
  // What fails there fails the reading as well.
  feed().catch(() => undefined);
  let filled = 0;
  try {
    for (let piece = await reader.read(); !piece.done; piece = await reader.read()) {
      // Fails as soon as there is more than the directory said.
      content.set(piece.value, filled);
      filled += piece.value.length;
    }
  } finally {
    reader.cancel().catch(() => undefined);
  }
  if (filled < content.length) throw new Error("Less content than the directory says");
  return content;
};
