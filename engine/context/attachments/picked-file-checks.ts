import { attachmentFailures } from "#engine/language/failures/attachment-failures.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { clipUnits } from "#engine/shared/clip-text.ts";
import { type FailureValues, failureText } from "#engine/shared/failures.ts";
import { type SniffedFileType, sniffAttachmentType } from "#engine/store/records/attachment-content.ts";
import { maxAttachmentTotalBytes, maxImageBytes, maxImagePixels } from "./attachment-limits.ts";
import { readImageSize } from "./image-size.ts";

/** The type of a newly picked file. A failure says what is wrong, after the label. */
export const validateAttachmentBytes = (bytes: Uint8Array, label: string): SniffedFileType => {
  const type = sniffAttachmentType(bytes);
  const problem = problemOf(bytes, type);
  if (!type || problem) throw new Error(`${label}:${problem}`);
  return type;
};

/** Among several files, what stands against one must name it. */
export const fileError = <const Text extends string>(
  name: string,
  problem: readonly [text: Text, translation: string],
  ...values: FailureValues<Text>
): Error => new Error(`${name}:${failureText(problem, ...values)}`);

const problemOf = (bytes: Uint8Array, type: SniffedFileType | null): string | null => {
  if (bytes.length === 0) return failureText(attachmentFailures.empty);
  if (!type) return failureText(attachmentFailures.typeUnsupported);
  if (type.kind === "pdf")
    return bytes.length > maxAttachmentTotalBytes
      ? failureText(attachmentFailures.pdfTooLarge, { megabytes: maxAttachmentTotalBytes / mebibyte })
      : null;
  if (bytes.length > maxImageBytes)
    return failureText(attachmentFailures.imageTooLarge, { megabytes: maxImageBytes / mebibyte });
  const size = readImageSize(bytes, type.mediaType);
  if (!size?.width || !size.height) return failureText(attachmentFailures.imageDamaged);
  return size.width * size.height > maxImagePixels ? failureText(attachmentFailures.tooManyPixels) : null;
};

/** A file's own name without folders and control characters. */
export const sanitizeAttachmentName = (name: string, fallback: string): string => {
  const last = name.replaceAll("\\", "/").split("/").at(-1) ?? "";
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is removed
  return clipUnits(last.replace(/[\u0000-\u001f\u007f]/g, "").trim() || fallback, 180);
};

/** The name with the extension that its content asks for. */
export const withExtension = (name: string, extension: string): string => {
  const dot = name.lastIndexOf(".");
  const stem = (dot > 0 ? name.slice(0, dot) : name).trim() || "attachment";
  return `${clipUnits(stem, 170)}${extension}`;
};
