import { attachmentFailures } from "#engine/language/failures/attachment-failures.ts";
import type { Platform } from "#engine/platform/platform.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { type Failure, failureText } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { plainObject } from "#engine/shared/plain-data.ts";
import { type MemoryAttachment, memoryFileAttachment } from "./agent-attachments.ts";
import { maxAttachmentBytes, maxAttachments, maxAttachmentTotalBytes } from "./attachment-limits.ts";
import type { PickedAttachment } from "./attachment-store.ts";
import { openFilePicker, type PickerKind, pickerKinds } from "./file-picker.ts";
import { fileError, sanitizeAttachmentName, validateAttachmentBytes, withExtension } from "./picked-file-checks.ts";

/** What became of files that were offered for a message: those that can be added, and why the others cannot. */
export interface AttachmentIntake {
  readonly files: readonly (PickedAttachment | MemoryAttachment)[];
  readonly errors: readonly string[];
}

/** Lets the user pick files. An agent takes files of any type, and videos; a chat takes images and PDFs. */
export const runAttachmentPicker = async (
  { pickers }: Pick<Platform, "pickers">,
  kind: PickerKind,
  forAgent = false,
): Promise<AttachmentIntake> => {
  if (!pickerKinds.includes(kind)) return refusal(failureText(attachmentFailures.kindInvalid));
  if (kind === "video" && !forAgent) return refusal(failureText(attachmentFailures.noVideos));
  const files = await openFilePicker(pickers, kind, forAgent);
  return collectPickedFiles(files, requiredKind(kind, forAgent), forAgent && kind === "image");
};

type RequiredKind = "image" | "pdf" | "file" | null;

const requiredKind = (kind: PickerKind, forAgent: boolean): RequiredKind => {
  if (kind === "camera") return "image";
  if (kind === "video") return "file";
  return kind === "file" && !forAgent ? null : kind;
};

/** Checks picked files. With "file" required, each is taken as it is. */
export const collectPickedFiles = (
  files: readonly File[],
  required: RequiredKind,
  videosAllowed = false,
): Promise<AttachmentIntake> => {
  const limit = required === "file" || videosAllowed ? maxAttachmentBytes : maxAttachmentTotalBytes;
  const offers = files.map((file, index): Offer => {
    const label = labelOf(file.name, `附件 ${index + 1}`);
    const isVideo = videosAllowed && file.type.startsWith("video/");
    const read = async () => {
      const data = new Uint8Array(await file.arrayBuffer().catch((error) => failFor(label, error)));
      if (isVideo || required === "file") return plainFile(label, data);
      const picked = pickedAttachment(label, data);
      if (required && picked.kind !== required) {
        throw fileError(picked.name, required === "image" ? attachmentFailures.noImage : attachmentFailures.noPdf);
      }
      return picked;
    };
    return { label, size: file.size, read };
  });
  return takeOffers(offers, limit, tooManyFiles);
};

/** Checks files that were dropped, or pasted. An agent takes those of any type. */
export const prepareDroppedFiles = async (dropped: unknown, forAgent = false): Promise<AttachmentIntake> => {
  if (!Array.isArray(dropped)) return refusal(failureText(attachmentFailures.droppedInvalid));
  const offers = dropped.map((item: unknown, index): Offer => {
    const { name, data } = plainObject(item);
    const label = labelOf(name, `附件 ${index + 1}`);
    return {
      label,
      size: sizeOf(data),
      read: () => {
        const bytes = requireBytes(data, label, attachmentFailures.fileDataInvalid);
        return forAgent ? (soundImage(label, bytes) ?? plainFile(label, bytes)) : pickedAttachment(label, bytes);
      },
    };
  });
  return takeOffers(offers, forAgent ? maxAttachmentBytes : maxAttachmentTotalBytes, tooManyFiles);
};

/** Checks images that were pasted. The type that came with each must be the one it has. */
export const prepareClipboardImages = (pasted: unknown): Promise<AttachmentIntake> => {
  const offers = (Array.isArray(pasted) ? pasted : []).map((item: unknown, index): Offer => {
    const { name, mediaType, data } = plainObject(item);
    const label = labelOf(name, `粘贴图片 ${index + 1}`);
    const declared = String(mediaType ?? "")
      .toLowerCase()
      .replace(/^image\/jpg$/, "image/jpeg");
    const read = (): PickedAttachment => {
      const picked = pickedAttachment(label, requireBytes(data, label, attachmentFailures.imageDataInvalid));
      if (picked.kind !== "image") throw fileError(label, attachmentFailures.clipboardNoImage);
      if (declared && declared !== picked.mediaType) throw fileError(label, attachmentFailures.typeDiffers);
      return picked;
    };
    return { label, size: sizeOf(data), read };
  });
  return takeOffers(
    offers,
    maxAttachmentTotalBytes,
    failureText(attachmentFailures.tooManyImages, { count: maxAttachments }),
  );
};

const tooManyFiles = failureText(attachmentFailures.tooManyFiles, { count: maxAttachments });

/** A file that was offered, not yet read. */
interface Offer {
  readonly label: string;
  readonly size: number;
  read(): PickedAttachment | MemoryAttachment | Promise<PickedAttachment | MemoryAttachment>;
}

/** Takes the offers one by one, as long as their sizes fit together. Each that fails leaves a message. */
const takeOffers = async (offers: readonly Offer[], limit: number, tooMany: string): Promise<AttachmentIntake> => {
  const files: (PickedAttachment | MemoryAttachment)[] = [];
  const errors: string[] = offers.length > maxAttachments ? [tooMany] : [];
  let total = 0;
  for (const { label, size, read } of offers.slice(0, maxAttachments)) {
    try {
      if (total + size > limit)
        throw fileError(label, attachmentFailures.togetherTooLarge, { megabytes: limit / mebibyte });
      const file = await read();
      total += file.size;
      files.push(file);
    } catch (error) {
      errors.push(messageOf(error));
    }
  }
  return { files, errors };
};

const refusal = (error: string): AttachmentIntake => ({ files: [], errors: [error] });

const labelOf = (name: unknown, fallback: string): string =>
  sanitizeAttachmentName(typeof name === "string" ? name : "", fallback);

const sizeOf = (data: unknown): number => (data instanceof Uint8Array ? data.length : 0);

/** A copy, since the caller may use its buffer again. */
const requireBytes = (data: unknown, label: string, problem: Failure): Uint8Array => {
  if (!(data instanceof Uint8Array)) throw fileError(label, problem);
  return new Uint8Array(data);
};

/** Null for anything that could not be shown to a model. */
const soundImage = (label: string, data: Uint8Array): PickedAttachment | null => {
  try {
    const picked = pickedAttachment(label, data);
    return picked.kind === "image" ? picked : null;
  } catch {
    return null;
  }
};

const plainFile = (label: string, data: Uint8Array): MemoryAttachment => {
  try {
    return memoryFileAttachment(label, data);
  } catch (error) {
    return failFor(label, error);
  }
};

/** Among several files, what the browser or an agent's rules say against one must name it. */
const failFor = (label: string, error: unknown): never => {
  throw new Error(`${label}:${messageOf(error)}`);
};

const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

const pickedAttachment = (label: string, data: Uint8Array): PickedAttachment => {
  const { kind, mediaType, extension } = validateAttachmentBytes(data, label);
  return {
    id: newId(),
    name: withExtension(label, extension),
    mediaType,
    kind,
    size: data.length,
    source: "memory",
    data,
  };
};
