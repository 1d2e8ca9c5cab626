import type { Entry, FileEntry } from "@zip.js/zip.js";
import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import { yieldToPage } from "#engine/shared/async.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { createError } from "#engine/shared/failures.ts";
import { compareCodeUnits } from "#engine/shared/text-order.ts";
import { commonTopFolder, isReadablePath, sanitizeZipPath } from "./archive-paths.ts";
import { unpackEntry } from "./unpack-entry.ts";

export interface ExtractedFile {
  /** From the repository's top folder. */
  readonly path: string;
  readonly content: string;
  /** In bytes, as in the repository. */
  readonly size: number;
  readonly lineCount: number;
}

/** Of a repository with all that it holds, read or not. */
const maxRepositoryBytes = 128 * mebibyte;
const maxArchiveEntries = 20_000;
const maxCodebaseTextBytes = 32 * mebibyte;
const maxCodebaseFileBytes = mebibyte;
const maxCodebaseFiles = 10_000;
const maxCompression = 300;

/**
 * The readable text of an archive, by path. Files of other kinds are left out; an archive that no service would make is
 * refused as a whole, before any of it is unpacked.
 */
export const extractTextFiles = async (zip: Uint8Array<ArrayBuffer>): Promise<readonly ExtractedFile[]> => {
  const candidates = await listFiles(zip);
  const topFolder = commonTopFolder(candidates.map(({ path }) => path));
  const files: ExtractedFile[] = [];
  // One for all: thousands of files would leave as much behind again as they hold.
  const room = new Uint8Array(maxCodebaseFileBytes);
  let textBytes = 0;
  for (const { path: fullPath, entry } of candidates) {
    const path = topFolder === null ? fullPath : fullPath.slice(topFolder.length + 1);
    const size = entry.uncompressedSize;
    if (!isReadablePath(path) || size === 0 || size > maxCodebaseFileBytes) continue;
    await yieldToPage();
    const content = decodeText(await unpack(zip, { path, entry }, room));
    if (content === null) continue;
    textBytes += size;
    if (textBytes > maxCodebaseTextBytes) throw createError(codebaseFailures.tooMuchText);
    if (files.length === maxCodebaseFiles) throw createError(codebaseFailures.tooManyFiles);
    files.push({ path, content, size, lineCount: countLines(content) });
  }
  if (files.length === 0) throw createError(codebaseFailures.noText);
  return files.toSorted((one, other) => compareCodeUnits(one.path, other.path));
};

interface Candidate {
  readonly path: string;
  readonly entry: FileEntry;
}

const listFiles = async (zip: Uint8Array<ArrayBuffer>): Promise<readonly Candidate[]> => {
  const seen = new Set<string>();
  const files: Candidate[] = [];
  let totalBytes = 0;
  for (const entry of await readDirectory(zip)) {
    const path = sanitizeZipPath(entry.filename);
    if (!path) continue;
    // Many devices take two names that differ in case alone for one.
    const key = path.toLowerCase();
    if (seen.has(key)) throw createError(codebaseFailures.pathTwice);
    seen.add(key);
    if (entry.directory || isSymlinkEntry(entry)) continue;
    totalBytes += checkedSize(entry);
    if (totalBytes > maxRepositoryBytes) throw createError(codebaseFailures.expandsTooFar);
    files.push({ path, entry });
  }
  return files;
};

const readDirectory = async (zip: Uint8Array<ArrayBuffer>): Promise<readonly Entry[]> => {
  const { Uint8ArrayReader, ZipReader } = await import("@zip.js/zip.js/lib/zip-core-custom.js");
  const reader = new ZipReader(new Uint8ArrayReader(zip), {
    useWebWorkers: false,
    // Names are judged here, each with a reason that the user understands.
    filenameValidation: "tolerant",
  });
  const entries: Entry[] = [];
  try {
    for await (const entry of reader.getEntriesGenerator()) {
      if (entry.encrypted) throw new Error("Encrypted entry");
      if (entries.push(entry) > maxArchiveEntries) break;
      await yieldToPage();
    }
  } catch (error) {
    console.warn("The archive of a repository cannot be read", error);
    throw createError(codebaseFailures.archiveDamaged);
  }
  if (entries.length > maxArchiveEntries) throw createError(codebaseFailures.tooManyEntries);
  return entries;
};

/** The type of a file in a Unix mode, and that of a link. Most entries of a repository have no mode at all. */
const fileTypeBits = 0o170000;
const linkType = 0o120000;

const isSymlinkEntry = ({ externalFileAttributes }: Entry): boolean =>
  ((externalFileAttributes >>> 16) & fileTypeBits) === linkType;

const checkedSize = ({ compressedSize, uncompressedSize }: FileEntry): number => {
  if (![compressedSize, uncompressedSize].every((size) => Number.isSafeInteger(size) && size >= 0)) {
    throw createError(codebaseFailures.sizeUnsupported);
  }
  const isBomb =
    uncompressedSize > mebibyte && compressedSize > 0 && uncompressedSize > compressedSize * maxCompression;
  if (isBomb) throw createError(codebaseFailures.expandsTooFar);
  return uncompressedSize;
};

const unpack = async (
  zip: Uint8Array<ArrayBuffer>,
  { path, entry }: Candidate,
  room: Uint8Array,
): Promise<Uint8Array> => {
  try {
    return await unpackEntry(zip, entry, room);
  } catch (error) {
    console.warn("A file of a repository cannot be unpacked", error);
    throw createError(codebaseFailures.entryDamaged, { path });
  }
};

const strictText = new TextDecoder("utf-8", { fatal: true });

/** Null for anything but text in UTF-8. */
const decodeText = (bytes: Uint8Array): string | null => {
  if (bytes.subarray(0, 8_192).includes(0)) return null;
  try {
    return strictText.decode(bytes);
  } catch {
    return null;
  }
};

const countLines = (text: string): number => {
  let count = 1;
  for (let at = text.indexOf("\n"); at !== -1; at = text.indexOf("\n", at + 1)) count += 1;
  return count;
};
