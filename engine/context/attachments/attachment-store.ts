import { attachmentFailures } from "#engine/language/failures/attachment-failures.ts";
import { pickText } from "#engine/language/language-store.ts";
import { ObjectDatabase, requestToPromise } from "#engine/platform/object-database.ts";
import { createSerialQueue } from "#engine/shared/async.ts";
import { attemptAction, warnActionFailed } from "#engine/shared/attempt-action.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { isUuid } from "#engine/shared/identifiers.ts";
import { isAttachmentIntact } from "#engine/store/records/attachment-content.ts";
import {
  type AttachmentMeta,
  checkAttachmentRecord,
  parseAttachmentRecord,
  type StoredAttachment,
} from "#engine/store/records/attachment-record.ts";
import { maxAttachments, maxAttachmentTotalBytes } from "./attachment-limits.ts";
import { renderPreviewWebp } from "./attachment-preview.ts";
import { fitForClaude } from "./images-for-claude.ts";
import { fileError, sanitizeAttachmentName, validateAttachmentBytes, withExtension } from "./picked-file-checks.ts";

/** A file that the user chose for a message and that lies in memory until the message is sent. */
export interface PickedAttachment extends AttachmentMeta {
  readonly source: "memory";
  readonly data: Uint8Array;
}

/** An attachment as a model takes it. */
export type LoadedAttachment =
  | { readonly kind: "text"; readonly name: string; readonly mediaType: string; readonly text: string }
  | {
      readonly kind: "image" | "pdf";
      readonly name: string;
      readonly mediaType: string;
      readonly data: Uint8Array;
    };

const storeName = "files";

/**
 * The files attached to cards, on this device. Cards hold only records of them. Records may come from other devices, so
 * each is checked before its file is touched, and the file before it is used.
 */
export class AttachmentStore {
  readonly #database = new ObjectDatabase({
    name: "mossferry-attachments",
    upgrade: (database) => {
      if (!database.objectStoreNames.contains(storeName)) database.createObjectStore(storeName);
    },
    openFailure: failureText(attachmentFailures.storageNotOpened),
    persistent: true,
  });
  /** One at a time: decoded images are large. */
  readonly #drawing = createSerialQueue();
  #recoverMissing: ((attachment: StoredAttachment) => Promise<void>) | null = null;

  /** Installs what tries to put a missing or damaged file back. */
  setMissingRecovery(recover: (attachment: StoredAttachment) => Promise<void>): void {
    this.#recoverMissing = recover;
  }

  /** Stores or replaces a file. */
  async write(file: string, bytes: Uint8Array): Promise<void> {
    const copy = copyForStore(file, bytes);
    await this.#run("readwrite", (files) => files.put(copy, file));
  }

  /** Stores a file that must not exist yet. */
  async writeNew(file: string, bytes: Uint8Array): Promise<void> {
    const copy = copyForStore(file, bytes);
    try {
      await this.#run("readwrite", (files) => files.add(copy, file));
    } catch (error) {
      const name = error instanceof Error && error.name;
      if (name === "ConstraintError") throw createError(attachmentFailures.idTaken);
      // Browsers give it no message of its own.
      if (name === "QuotaExceededError")
        throw new Error(pickText("存储空间不足，附件未保存", "Out of space: the attachment was not stored"));
      throw error;
    }
  }

  /** The stored bytes as they are; null when there are none. */
  async read(attachment: unknown): Promise<Uint8Array | null> {
    const record = checkAttachmentRecord(attachment);
    if (!record) return null;
    const stored: unknown = await this.#run("readonly", (files) => files.get(record.file));
    return stored instanceof ArrayBuffer ? new Uint8Array(stored) : null;
  }

  async has(attachment: unknown): Promise<boolean> {
    return isAttachmentIntact(attachment, await this.read(attachment));
  }

  /** Stores the files of a message and returns their records: all of them, or none. */
  async storePicked(picked: readonly PickedAttachment[]): Promise<readonly StoredAttachment[]> {
    if (picked.length > maxAttachments) throw createError(attachmentFailures.tooManyFiles, { count: maxAttachments });
    const total = picked.reduce((sum, { size }) => sum + size, 0);
    if (!Number.isSafeInteger(total) || total > maxAttachmentTotalBytes)
      throw createError(attachmentFailures.togetherTooLarge, { megabytes: maxAttachmentTotalBytes / mebibyte });
    const stored = new Map<string, StoredAttachment>();
    try {
      for (const file of picked) {
        const id = file.id.toLowerCase();
        if (!isUuid(id) || stored.has(id)) throw createError(attachmentFailures.idInvalid);
        const record = recordOf(file);
        await this.writeNew(record.file, file.data);
        stored.set(id, record);
      }
    } catch (error) {
      await attemptAction("清理未发送的附件", () => this.remove([...stored.values()]));
      throw error;
    }
    return [...stored.values()];
  }

  /** The bytes of a card's attachment, fetched from elsewhere if need be. A failure is meant for the user. */
  async readAvailable(attachment: AttachmentMeta): Promise<Uint8Array> {
    const record = checkAttachmentRecord(attachment);
    if (!record) throw createError(attachmentFailures.unsupportedHere, attachment);
    let bytes = await this.read(record);
    if (!isAttachmentIntact(record, bytes) && this.#recoverMissing) {
      await this.#recoverMissing(record);
      bytes = await this.read(record);
    }
    if (!bytes) throw createError(attachmentFailures.notSynced, record);
    if (!isAttachmentIntact(record, bytes)) throw createError(attachmentFailures.damaged, record);
    return bytes;
  }

  /** The contents for a turn with a model. */
  async load(attachments: readonly AttachmentMeta[], forClaude = false): Promise<readonly LoadedAttachment[]> {
    const loaded: LoadedAttachment[] = [];
    for (const attachment of attachments) {
      const data = await this.readAvailable(attachment);
      const { kind, name, mediaType } = attachment;
      if (kind === "text") loaded.push({ kind, name, mediaType, text: new TextDecoder().decode(data) });
      else if (kind === "image" && forClaude) {
        loaded.push({ kind, name, ...(await this.#drawing(() => fitForClaude({ mediaType, data }))) });
      } else loaded.push({ kind, name, mediaType, data });
    }
    return loaded;
  }

  /** An object address of a small copy, which the caller revokes; null for what is no readable image here. */
  preview(attachment: AttachmentMeta): Promise<string | null> {
    if (attachment.kind !== "image") return Promise.resolve(null);
    return this.#drawing(async () => {
      try {
        const bytes = await this.read(attachment);
        if (!bytes || !isAttachmentIntact(attachment, bytes)) return null;
        return URL.createObjectURL(await renderPreviewWebp(bytes, attachment.mediaType));
      } catch (error) {
        warnActionFailed("生成附件预览", error);
        return null;
      }
    });
  }

  async remove(attachments: readonly unknown[]): Promise<void> {
    const names = attachments.flatMap((attachment) => parseAttachmentRecord(attachment)?.file ?? []);
    if (names.length === 0) return;
    await this.#database.transaction(storeName, "readwrite", (transaction) => {
      for (const name of names) transaction.objectStore(storeName).delete(name);
    });
  }

  #run<Result>(mode: "readonly" | "readwrite", call: (files: IDBObjectStore) => IDBRequest<Result>): Promise<Result> {
    return this.#database.transaction(storeName, mode, (transaction) =>
      requestToPromise(call(transaction.objectStore(storeName)), failureText(attachmentFailures.storageFailed)),
    );
  }
}

const copyForStore = (file: string, bytes: Uint8Array): ArrayBuffer => {
  const [id, extension = ""] = file.split(".", 2);
  if (!isUuid(id) || !/^(?:png|jpg|webp|gif|pdf|txt)$/i.test(extension) || file !== `${id}.${extension}`) {
    throw createError(attachmentFailures.fileNameInvalid);
  }
  return new Uint8Array(bytes).buffer;
};

const recordOf = ({ id, name, mediaType, kind, size, source, data }: PickedAttachment): StoredAttachment => {
  if (source !== "memory" || !(data instanceof Uint8Array)) throw fileError(name, attachmentFailures.dataInvalid);
  const type = validateAttachmentBytes(data, name);
  if (type.kind !== kind || type.mediaType !== mediaType || size !== data.length) {
    throw fileError(name, attachmentFailures.dataDiffers);
  }
  return {
    id,
    name: withExtension(sanitizeAttachmentName(name, "attachment"), type.extension),
    mediaType,
    kind,
    size,
    file: `${id}${type.extension}`,
  };
};
