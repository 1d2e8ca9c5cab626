import { isUuid, newId } from "#engine/shared/identifiers.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { maxAttachmentBytes, maxAttachments, maxImageBytes } from "./attachment-limits.ts";

/** A file that travels with a message to an agent. Its content lies in the cloud under its digest. */
export interface RemoteAttachment {
  readonly id: string;
  readonly kind: "image" | "file";
  readonly name: string;
  readonly mediaType: string;
  readonly size: number;
  /** Of the content, as 64 lower-case hexadecimal digits. */
  readonly sha256: string;
}

/** The same before its upload. */
export interface MemoryAttachment extends RemoteAttachment {
  readonly source: "memory";
  readonly data: Uint8Array;
}

/** Checked copies of the descriptors, without what else they carry. */
export const validateAttachments = (value: unknown): readonly RemoteAttachment[] => {
  if (!Array.isArray(value) || value.length > maxAttachments) {
    throw new Error("最多添加 10 个附件 / Attach up to 10 attachments");
  }
  const byId = new Map<string, RemoteAttachment>();
  let total = 0;
  for (const item of value) {
    const attachment = parseAttachment(item);
    if (!attachment || byId.has(attachment.id)) {
      throw new Error("附件信息无效或过大 / Invalid attachment or size limit exceeded");
    }
    byId.set(attachment.id, attachment);
    total += attachment.size;
    if (total > maxAttachmentBytes) {
      throw new Error("附件合计不能超过 50MB / Attachments cannot exceed 50 MB in total");
    }
  }
  return [...byId.values()];
};

/** Any file as an attachment for an agent. */
export const memoryFileAttachment = (name: string, data: Uint8Array): MemoryAttachment => {
  const descriptor = describeForComputer({ id: newId(), kind: "file", name, mediaType: "", size: data.length });
  validateAttachments([descriptor]);
  return { ...descriptor, source: "memory", data };
};

/** A file as computers take it: an image that an agent can look at, or else a plain file. Its upload adds the digest. */
export const describeForComputer = ({ id, kind, name, mediaType, size }: PickedFile): RemoteAttachment => {
  const isImage = kind === "image" && size <= maxImageBytes;
  return {
    id,
    kind: isImage ? "image" : "file",
    name: name.replace(badInNames, "_"),
    mediaType: isImage ? mediaType : "application/octet-stream",
    size,
    sha256: "0".repeat(64),
  };
};

type PickedFile = Omit<RemoteAttachment, "kind" | "sha256"> & { readonly kind: string };

const imageTypes: readonly unknown[] = ["image/png", "image/jpeg", "image/webp", "image/gif"];

const parseAttachment = (value: unknown): RemoteAttachment | null => {
  if (!isPlainObject(value)) return null;
  const { id, kind, name, mediaType, size, sha256 } = value;
  const isImage = kind === "image" && imageTypes.includes(mediaType);
  const isFile = kind === "file" && mediaType === "application/octet-stream";
  if (!isUuid(id) || !(isImage || isFile) || typeof mediaType !== "string" || !isFileName(name)) return null;
  if (
    !Number.isSafeInteger(size) ||
    Number(size) < 1 ||
    Number(size) > (isImage ? maxImageBytes : maxAttachmentBytes)
  ) {
    return null;
  }
  if (typeof sha256 !== "string" || !/^[0-9a-f]{64}$/.test(sha256)) return null;
  return { id, kind: isImage ? "image" : "file", name, mediaType, size: Number(size), sha256 };
};

/** Names that every computer can give a file. */
const isFileName = (name: unknown): name is string =>
  typeof name === "string" && name.length <= 180 && !/^[.\s]*$/.test(name) && name.search(badInNames) < 0;

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const badInNames = /[\u0000-\u001f\u007f/\\:<>"|?*]/g;
