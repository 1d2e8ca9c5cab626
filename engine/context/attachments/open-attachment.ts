import { attachmentFailures } from "#engine/language/failures/attachment-failures.ts";
import type { Platform, SavedFile } from "#engine/platform/platform.ts";
import { yieldToPage } from "#engine/shared/async.ts";
import { encodeLargeBase64, mebibyte } from "#engine/shared/bytes.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { sanitizeAttachmentName } from "./picked-file-checks.ts";

const maxOpenedBytes = 64 * mebibyte;
/** Long enough for the browser to take the file. */
const addressLifeMs = 60_000;

/** All that a browser may show by itself: anything else could run as a page of the app. */
const shownTypes: readonly string[] = [
  "image/png",
  "image/jpeg",
  "image/gif",
  "image/webp",
  "application/pdf",
  "text/plain",
];

/**
 * Hands a file to the phone, which keeps it and, with `open`, shows it in the app for its type. A plain browser shows it
 * in a new tab or downloads it.
 */
export const openAttachmentBytes = async (
  { files }: Pick<Platform, "files">,
  name: string,
  mediaType: string,
  bytes: Uint8Array,
  open = true,
): Promise<SavedFile> => {
  if (bytes.length > (files?.maxOpenedBytes ?? maxOpenedBytes)) throw createError(attachmentFailures.notOpened);
  // The name may come from another device, and the phone makes a path of it.
  const fileName = sanitizeAttachmentName(name, "attachment");
  if (!files) {
    await openInBrowser(fileName, mediaType, bytes, !shownTypes.includes(mediaType));
    return {};
  }
  const data = await encodeLargeBase64(bytes).catch((cause) => {
    throw new Error(failureText(attachmentFailures.notRead), { cause });
  });
  return files.openAttachment({ name: fileName, data, open });
};

/** Opens a new tab with the file, or downloads it under its name. */
export const openInBrowser = async (
  name: string,
  mediaType: string,
  bytes: Uint8Array,
  download: boolean,
): Promise<void> => {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(new Blob(await copyInPieces(bytes), { type: mediaType }));
  link.target = "_blank";
  link.rel = "noopener";
  if (download) link.download = name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), addressLifeMs);
};

/** The browser copies each piece at once, and the page draws in between. */
const copyInPieces = async (bytes: Uint8Array): Promise<Blob[]> => {
  const pieces: Blob[] = [];
  for (let start = 0; start < bytes.length; start += mebibyte) {
    await yieldToPage();
    pieces.push(new Blob([bytes.slice(start, start + mebibyte)]));
  }
  return pieces;
};
