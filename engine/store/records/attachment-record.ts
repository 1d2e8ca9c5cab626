import { mebibyte } from "#engine/shared/bytes.ts";
import { isUuid } from "#engine/shared/identifiers.ts";
import { plainObject } from "#engine/shared/plain-data.ts";

export interface AttachmentMeta {
  readonly id: string;
  readonly name: string;
  readonly mediaType: string;
  readonly kind: AttachmentKind;
  /** In bytes. */
  readonly size: number;
}

export type AttachmentKind = "image" | "pdf" | "text";

/** An attachment as a card lists it. Without `file`, its stored file is unknown and only its name can be shown. */
export interface CardAttachment extends AttachmentMeta {
  readonly file?: string;
}

/** An attachment whose bytes lie in the attachment store under `file`: the id and the extension. */
export interface StoredAttachment extends CardAttachment {
  readonly file: string;
}

const maxCardAttachments = 100;
const storedSizeLimits = { image: 8 * mebibyte, pdf: 16 * mebibyte, text: mebibyte } satisfies Record<
  AttachmentKind,
  number
>;

const extensions: Readonly<Record<string, string>> = {
  "image image/png": "png",
  "image image/jpeg": "jpg",
  "image image/webp": "webp",
  "image image/gif": "gif",
  "pdf application/pdf": "pdf",
  "text text/plain": "txt",
};

/** Without the dot; undefined when such a file cannot be an attachment. */
export const attachmentExtension = (kind: unknown, mediaType: unknown): string | undefined => {
  // Two texts: a list of one text would read the same.
  const key = typeof kind === "string" && typeof mediaType === "string" ? `${kind} ${mediaType}` : "";
  return Object.hasOwn(extensions, key) ? extensions[key] : undefined;
};

/** The attachments of a card, each id once. One with an unusable file stays as its bare description. */
export const parseAttachmentList = (value: unknown): readonly CardAttachment[] => {
  const byId = new Map<string, CardAttachment>();
  for (const entry of Array.isArray(value) ? value.slice(0, maxCardAttachments) : []) {
    const attachment = parseAttachmentRecord(entry) ?? parseAttachmentMeta(entry);
    if (attachment && !byId.has(attachment.id)) byId.set(attachment.id, attachment);
  }
  return [...byId.values()];
};

export const parseAttachmentRecord = (value: unknown): StoredAttachment | null => {
  const meta = parseAttachmentMeta(value);
  const { file } = plainObject(value);
  if (!meta || typeof file !== "string") return null;
  const expected = `${meta.id}.${attachmentExtension(meta.kind, meta.mediaType)}`;
  return file.toLowerCase() === expected.toLowerCase() ? { ...meta, file } : null;
};

/** A record that is also small enough to be stored on this device. */
export const checkAttachmentRecord = (value: unknown): StoredAttachment | null => {
  const record = parseAttachmentRecord(value);
  return record && record.size <= storedSizeLimits[record.kind] ? record : null;
};

const parseAttachmentMeta = (value: unknown): AttachmentMeta | null => {
  const { id, name, mediaType, kind, size } = plainObject(value);
  if (!attachmentExtension(kind, mediaType) || !isUuid(id)) return null;
  if (typeof name !== "string" || !name.trim() || name.length > 500) return null;
  if (!Number.isSafeInteger(size) || (size as number) <= 0) return null;
  return { id, name: name.trim(), mediaType: mediaType as string, kind: kind as AttachmentKind, size: size as number };
};

/** As `parseAttachmentMeta`, and the name holds no control character. */
export const parseAttachmentFields = (value: unknown): AttachmentMeta | null => {
  const { name } = plainObject(value);
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  return typeof name === "string" && /[\u0000-\u001f\u007f]/.test(name) ? null : parseAttachmentMeta(value);
};
