/*
 * Decides from the bytes themselves what an attachment is and whether it agrees with its record.
 * Images and PDFs are recognised by a table of leading signatures; text has none, so it is tested
 * for NUL bytes and valid UTF-8. `verifyAttachmentContent` applies the wider limits for content
 * from any device, and `isAttachmentIntact` adds this device's storage limits on top.
 */
import { mebibyte } from "#engine/shared/bytes.ts";
import {
  type AttachmentKind,
  checkAttachmentRecord,
  parseAttachmentFields,
  parseAttachmentRecord,
} from "./attachment-record.ts";

export interface SniffedFileType {
  readonly kind: "image" | "pdf";
  readonly mediaType: string;
  /** With its dot. */
  readonly extension: string;
}

/** Larger for a PDF than what this device stores: cloud copies come from other devices too. */
const contentSizeLimits = { image: 8 * mebibyte, pdf: 64 * mebibyte, text: mebibyte } satisfies Record<
  AttachmentKind,
  number
>;

/**
 * Each signature is written as a string in which one character stands for one byte, so characters
 * must not go above `\xff`.
 */
const signatures: readonly { readonly type: SniffedFileType; readonly fits: (bytes: Uint8Array) => boolean }[] = [
  {
    type: { kind: "image", mediaType: "image/png", extension: ".png" },
    fits: (bytes) => startsWith(bytes, "\x89PNG\r\n\x1a\n"),
  },
  {
    type: { kind: "image", mediaType: "image/jpeg", extension: ".jpg" },
    fits: (bytes) => startsWith(bytes, "\xff\xd8\xff"),
  },
  {
    type: { kind: "image", mediaType: "image/gif", extension: ".gif" },
    fits: (bytes) => startsWith(bytes, "GIF87a") || startsWith(bytes, "GIF89a"),
  },
  {
    type: { kind: "image", mediaType: "image/webp", extension: ".webp" },
    // Bytes 4 to 7 hold the RIFF length, which differs per file and is skipped. `RIFF` alone is
    // not enough, as WAV files begin with it too.
    fits: (bytes) => startsWith(bytes, "RIFF") && startsWith(bytes.subarray(8), "WEBP"),
  },
  {
    type: { kind: "pdf", mediaType: "application/pdf", extension: ".pdf" },
    fits: (bytes) => startsWith(bytes, "%PDF-"),
  },
];

/** The type of a file by its first bytes; its name and declared type prove nothing. */
export const sniffAttachmentType = (bytes: Uint8Array): SniffedFileType | null =>
  signatures.find(({ fits }) => fits(bytes))?.type ?? null;

export const detectImageMediaType = (bytes: Uint8Array): string | null => {
  const type = sniffAttachmentType(bytes);
  return type?.kind === "image" ? type.mediaType : null;
};

/** Whether the bytes are what the record says: size, type and, for a text, its encoding. */
export const verifyAttachmentContent = (record: unknown, bytes: unknown): boolean => {
  // The first parser refuses control characters in the name; the second also demands a `file` that
  // fits the id and type.
  const attachment = parseAttachmentFields(record) && parseAttachmentRecord(record);
  if (!attachment || !(bytes instanceof Uint8Array)) return false;
  // The exact size is compared first, so a file cut short fails before its type is looked at.
  if (bytes.length !== attachment.size || bytes.length > contentSizeLimits[attachment.kind]) return false;
  return attachment.kind === "text" ? isText(bytes) : sniffAttachmentType(bytes)?.mediaType === attachment.mediaType;
};

/**
 * A 20 MiB PDF can pass `verifyAttachmentContent` but fails here, because the storage limit for a
 * PDF is 16 MiB.
 */
export const isAttachmentIntact = (record: unknown, bytes: unknown): boolean =>
  checkAttachmentRecord(record) !== null && verifyAttachmentContent(record, bytes);

const isText = (bytes: Uint8Array): boolean => {
  // NUL is valid UTF-8, so the decoder below would accept it. The search covers the first 8,192
  // bytes.
  if (bytes.subarray(0, 8_192).includes(0)) return false;
  try {
    // With `fatal`, a malformed sequence throws instead of turning into a replacement character.
    new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    return true;
  } catch {
    return false;
  }
};

const startsWith = (bytes: Uint8Array, start: string): boolean =>
  bytes.length >= start.length &&
  Array.from(start).every((character, index) => bytes[index] === character.charCodeAt(0));
