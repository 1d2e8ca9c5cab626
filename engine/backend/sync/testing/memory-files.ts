import { newId } from "#engine/shared/identifiers.ts";
import { parseAttachmentRecord, type StoredAttachment } from "#engine/store/records/attachment-record.ts";
import type { SyncedFiles } from "../sync-session.ts";

/** The attachment store of a device, in memory. */
export class MemoryFiles implements SyncedFiles {
  readonly stored = new Map<string, Uint8Array>();
  reads = 0;

  async read(attachment: unknown): Promise<Uint8Array | null> {
    this.reads += 1;
    return this.stored.get(parseAttachmentRecord(attachment)?.file ?? "") ?? null;
  }

  async write(file: string, bytes: Uint8Array): Promise<void> {
    this.stored.set(file, bytes);
  }

  async remove(attachments: readonly unknown[]): Promise<void> {
    for (const attachment of attachments) this.stored.delete(parseAttachmentRecord(attachment)?.file ?? "");
  }

  /** Stores a text file and returns its record. */
  add(name: string, text = name): StoredAttachment {
    const attachment = textAttachment(name, text);
    this.stored.set(attachment.file, new TextEncoder().encode(text));
    return attachment;
  }
}

/** The record of a text file that lies nowhere yet. */
export const textAttachment = (name: string, text = name): StoredAttachment => {
  const id = newId();
  const { length } = new TextEncoder().encode(text);
  return { id, name, mediaType: "text/plain", kind: "text", size: length, file: `${id}.txt` };
};
