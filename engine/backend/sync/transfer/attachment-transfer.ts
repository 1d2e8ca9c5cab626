import { syncFailures } from "#engine/language/failures/sync-failures.ts";
import type { AttachmentIssue } from "#engine/shared/event-hub.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { parseJson } from "#engine/shared/plain-data.ts";
import { isAttachmentIntact, verifyAttachmentContent } from "#engine/store/records/attachment-content.ts";
import {
  type CardAttachment,
  checkAttachmentRecord,
  parseAttachmentList,
  parseAttachmentRecord,
  type StoredAttachment,
} from "#engine/store/records/attachment-record.ts";
import { requireCurrent, type SyncedFiles, type SyncSession } from "../sync-session.ts";
import { AttachmentRecovery, downloadAttachmentObject, objectPath } from "./attachment-recovery.ts";
import { findCloudVersion } from "./cloud-copies.ts";

/** Neither this device nor the cloud has a sound copy of a card's file. Waiting for one would hold up all else. */
export class LostAttachmentError extends Error {
  override readonly name = "LostAttachmentError";
}

export interface AttachmentDownloads {
  /** How many files are missing or damaged. */
  readonly missing: number;
  /** The cards that list a damaged one. */
  readonly issues: readonly AttachmentIssue[];
  readonly warning: string | null;
}

/** Brings the files of cards to the cloud and back. At any time it holds one file, with its copy from the cloud. */
export class AttachmentTransfer {
  readonly #files: SyncedFiles;
  readonly #recovery: AttachmentRecovery;
  /** Files known to be in the cloud. */
  readonly #uploaded = new Set<string>();
  /** Which versions of the cloud's copies are damaged. They are not fetched again. */
  readonly #damaged = new Map<string, string>();

  constructor(files: SyncedFiles, now?: () => number) {
    this.#files = files;
    this.#recovery = new AttachmentRecovery(now);
  }

  /** Makes sure that the cloud has the files of a card before it gets the card. */
  async uploadAttachments(session: SyncSession, attachmentsJson: string | null): Promise<void> {
    for (const attachment of listedFiles(parseAttachmentList(parseJson(attachmentsJson)), parseAttachmentRecord)) {
      if (this.#uploaded.has(attachment.file)) continue;
      if (!(await this.#secureLocalFile(session, attachment))) await requireCloudCopy(session, attachment);
      this.#uploaded.add(attachment.file);
    }
  }

  /** Removes the files of those listed before that no card lists any more. */
  async removeUnreferencedAttachments(
    { repo, userId }: SyncSession,
    previous: readonly CardAttachment[],
  ): Promise<void> {
    const kept = new Set((await repo.allAttachmentRefs()).map(({ file }) => file));
    const gone = previous.filter(({ file }) => !kept.has(file));
    const stayed = previous.filter(({ file }) => kept.has(file));
    this.#recovery.keepOnly(userId, listedFiles(stayed, checkAttachmentRecord));
    if (gone.length === 0) return;
    await this.#files.remove(gone);
    for (const { file } of gone) if (file) this.#uploaded.delete(file);
  }

  /** Fetches the files that are missing here, and sees to the cloud's copies of the others. */
  async downloadMissingAttachments(session: SyncSession, isInterrupted: () => boolean): Promise<AttachmentDownloads> {
    const attachments = listedFiles(await session.repo.allAttachmentRefs(), checkAttachmentRecord);
    const damaged = new Map<string, string>();
    let missing = 0;
    for (const attachment of attachments) {
      if (isInterrupted()) {
        missing += 1;
        break;
      }
      const found = await this.#secure(session, attachment);
      if (found === "missing") missing += 1;
      if (found === "damaged") damaged.set(attachment.file, attachment.name);
    }
    return {
      missing: missing + damaged.size,
      issues: damaged.size > 0 ? await session.repo.attachmentLocations(new Set(damaged.keys())) : [],
      warning: damagedWarning([...damaged.values()]),
    };
  }

  /** Puts a file back that somebody needs now. Nothing happens when the cloud has none. */
  async recoverAttachment(session: SyncSession, attachment: StoredAttachment): Promise<void> {
    if (!(await session.isCurrent())) return;
    const bytes = await download(session, attachment);
    if (!bytes) return;
    if (!isAttachmentIntact(attachment, bytes)) {
      throw createError(syncFailures.cloudFileUnfit, { name: attachment.name });
    }
    await this.#store(session, attachment, bytes, null);
  }

  /** Forgets all that is known of the cloud. */
  clear(): void {
    this.#uploaded.clear();
    this.#damaged.clear();
    this.#recovery.clear();
  }

  async #secure(session: SyncSession, attachment: StoredAttachment): Promise<"sound" | "missing" | "damaged"> {
    if (this.#recovery.isVerified(session.userId, attachment)) return "sound";
    if (await this.#secureLocalFile(session, attachment)) return "sound";
    const version = await findCloudVersion(session, attachment);
    if (version === null) return "missing";
    if (this.#damaged.get(attachment.file) === version) return "damaged";
    const bytes = await download(session, attachment);
    if (!bytes) return "missing";
    if (!isAttachmentIntact(attachment, bytes)) {
      this.#damaged.set(attachment.file, version);
      return "damaged";
    }
    await this.#store(session, attachment, bytes, version);
    return "sound";
  }

  /** False when the file is missing or damaged here. */
  async #secureLocalFile(session: SyncSession, attachment: StoredAttachment): Promise<boolean> {
    const bytes = await this.#files.read(attachment);
    if (!bytes || !isAttachmentIntact(attachment, bytes)) return false;
    await this.#recovery.ensure(session, attachment, bytes);
    return true;
  }

  async #store(
    session: SyncSession,
    attachment: StoredAttachment,
    bytes: Uint8Array,
    version: string | null,
  ): Promise<void> {
    await requireCurrent(session);
    await this.#files.write(attachment.file, bytes);
    this.#uploaded.add(attachment.file);
    this.#recovery.setVerified(session.userId, attachment, version);
  }
}

/** Each file once, however many cards list it. */
const listedFiles = (
  attachments: readonly CardAttachment[],
  check: (attachment: CardAttachment) => StoredAttachment | null,
): readonly StoredAttachment[] => {
  const stored = attachments.flatMap((attachment) => check(attachment) ?? []);
  return [...new Map(stored.map((attachment) => [attachment.file, attachment])).values()];
};

const download = ({ client, userId }: SyncSession, attachment: StoredAttachment): Promise<Uint8Array | null> =>
  downloadAttachmentObject(client.attachments, objectPath(userId, attachment), attachment.name);

const requireCloudCopy = async ({ client, userId }: SyncSession, attachment: StoredAttachment): Promise<void> => {
  const bytes = await downloadAttachmentObject(client.attachments, objectPath(userId, attachment));
  if (!bytes) throw new LostAttachmentError(failureText(syncFailures.fileLostHere, { name: attachment.name }));
  if (!verifyAttachmentContent(attachment, bytes)) {
    throw new LostAttachmentError(failureText(syncFailures.cloudFileDamaged, { name: attachment.name }));
  }
};

const namesShown = 10;

const damagedWarning = (names: readonly string[]): string | null =>
  names.length === 0
    ? null
    : failureText(syncFailures.damagedFilesInChinese, { count: names.length }) +
      failureText(syncFailures.damagedFilesInEnglish, { count: names.length }) +
      [...names.slice(0, namesShown), ...(names.length > namesShown ? ["…"] : [])].join("\n");
