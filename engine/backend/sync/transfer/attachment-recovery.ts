import { syncFailures } from "#engine/language/failures/sync-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { isAttachmentIntact } from "#engine/store/records/attachment-content.ts";
import type { StoredAttachment } from "#engine/store/records/attachment-record.ts";
import type { AttachmentBucket } from "../../http/attachment-bucket.ts";
import { stepError, stepFailure } from "../backend-results.ts";
import { requireCurrent, type SyncSession } from "../sync-session.ts";
import { CloudCopies, findCloudVersion } from "./cloud-copies.ts";

const verifiedForMs = 3_600_000;

/** Keeps the cloud copies of attachments sound: reads back what has changed there and replaces what is lost or damaged. */
export class AttachmentRecovery {
  readonly #now: () => number;
  /** Until when a file counts as sound both here and in the cloud. */
  readonly #verified = new Map<string, number>();
  /** Uploads that were not yet read back as they were sent. */
  readonly #pendingRepairs = new Set<string>();
  readonly #copies: CloudCopies;

  constructor(now: () => number = Date.now) {
    this.#now = now;
    this.#copies = new CloudCopies(now);
  }

  isVerified(owner: string, attachment: StoredAttachment): boolean {
    return (this.#verified.get(copyKey(owner, attachment)) ?? 0) > this.#now();
  }

  /** Both copies were just seen to be sound, the cloud's in this version if it is known. */
  setVerified(owner: string, attachment: StoredAttachment, version: string | null): void {
    this.#verified.set(copyKey(owner, attachment), this.#now() + verifiedForMs);
    if (!this.#copies.isSound(owner, attachment, version)) this.#copies.setSound(owner, attachment, version);
  }

  /** Forgets all other files. When a deleted card comes back, its files here may be gone. */
  keepOnly(owner: string, attachments: readonly StoredAttachment[]): void {
    const kept = new Set(attachments.map((attachment) => copyKey(owner, attachment)));
    for (const key of this.#verified.keys()) if (!kept.has(key)) this.#verified.delete(key);
    this.#copies.keepOnly(owner, attachments);
  }

  /** Sees to it that the cloud has this file, given its intact bytes. */
  async ensure(session: SyncSession, attachment: StoredAttachment, bytes: Uint8Array): Promise<void> {
    const { client, userId } = session;
    if (this.isVerified(userId, attachment)) return;
    const key = copyKey(userId, attachment);
    const readBack = () => downloadAttachmentObject(client.attachments, objectPath(userId, attachment));
    let version = await this.#copies.listedVersion(session, attachment);
    const isKnown = this.#copies.isSound(userId, attachment, version);
    if (this.#pendingRepairs.has(key) || !(isKnown || isAttachmentIntact(attachment, await readBack()))) {
      this.#pendingRepairs.add(key);
      await upload(session, attachment, bytes);
      version = await findCloudVersion(session, attachment);
      if (!isSameBytes(await readBack(), bytes)) {
        throw createError(syncFailures.uploadedFileDiffers, { name: attachment.name });
      }
      this.#pendingRepairs.delete(key);
    }
    this.setVerified(userId, attachment, version);
  }

  clear(): void {
    this.#verified.clear();
    this.#pendingRepairs.clear();
    this.#copies.clear();
  }
}

export const objectPath = (owner: string, { file }: StoredAttachment): string => `${owner}/${file}`;

const copyKey = (owner: string, attachment: StoredAttachment): string =>
  `${objectPath(owner, attachment)}/${attachment.size}/${attachment.mediaType}`;

const upload = async (session: SyncSession, attachment: StoredAttachment, bytes: Uint8Array): Promise<void> => {
  await requireCurrent(session);
  const { error } = await session.client.attachments.upload(objectPath(session.userId, attachment), bytes, {
    contentType: attachment.mediaType,
    upsert: true,
  });
  if (error) throw stepError(stepFailure("恢复", "附件", attachment.name)(error.message), error);
};

const isSameBytes = (one: Uint8Array | null, other: Uint8Array): boolean =>
  one?.length === other.length && one.every((byte, index) => byte === other[index]);

/** The object's bytes; null when there is none. The name is for the failure. */
export const downloadAttachmentObject = async (
  bucket: AttachmentBucket,
  path: string,
  name?: string,
): Promise<Uint8Array | null> => {
  try {
    // Objects may be kept for an hour on the way, and a repaired one would be taken for its damaged self.
    const { data, error } = await bucket.download(path, {}, { cache: "no-store" });
    if (error) throw error;
    return data && new Uint8Array(await data.arrayBuffer());
  } catch (error) {
    if (isNotFoundError(error)) return null;
    const reason = error instanceof Error ? error.message : String(error);
    throw stepError(stepFailure("下载", "附件", name)(reason), error);
  }
};

/** The storage often tells of a missing object with another status than 404. */
const isNotFoundError = (error: unknown): boolean => {
  const { statusCode, status, message } = isPlainObject(error) ? error : {};
  const code = String(statusCode ?? status ?? "");
  return code === "404" || (["400", ""].includes(code) && /\bnot[ _-]?found\b|does not exist/i.test(String(message)));
};
