import { mebibyte } from "#engine/shared/bytes.ts";

/** Of a message, whether a model or an agent reads it. */
export const maxAttachments = 10;

export const maxImageBytes = 8 * mebibyte;
/** More would not fit a phone's memory once decoded. */
export const maxImagePixels = 16_000_000;

/** Of a message to a model, together; so of one PDF too. */
export const maxAttachmentTotalBytes = 16 * mebibyte;

/** Of one file for an agent, and of all attachments of a message to it together. */
export const maxAttachmentBytes = 50 * mebibyte;
