/*
 * Carries attachments between memory and the backend's storage, for one account from beginning to
 * end. An upload hashes each file, stores it under a key made from that hash and returns
 * descriptors that hold it; a download rebuilds the key from such a descriptor and checks the
 * bytes against it. The account is asked for again around the slow steps, because it can change
 * during any of them. The uploads of one batch share a `BatchProgress`, which turns their byte
 * counts into a single percentage.
 */
import { registerUploadProgress, uploadProgressHeader } from "#engine/backend/http/upload-progress.ts";
import {
  describeForComputer,
  type MemoryAttachment,
  type RemoteAttachment,
  validateAttachments,
} from "#engine/context/attachments/agent-attachments.ts";
import type { PickedAttachment } from "#engine/context/attachments/attachment-store.ts";
import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { mapWithConcurrency, withTimeout } from "#engine/shared/async.ts";
import { sha256Hex } from "#engine/shared/bytes.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { createError } from "#engine/shared/failures.ts";
import type { RelayConnection } from "./relay-connection.ts";
import { isRetryableUpload } from "./relay-errors.ts";

/** A picked file, whatever it was picked for. The relay takes images, and anything else as a plain file. */
export type UploadableAttachment = PickedAttachment | MemoryAttachment;

export interface UploadOptions {
  /** How much has arrived, in whole percent of all files together. */
  readonly onPercent?: ((percent: number) => void) | undefined;
  /** Ends the uploads. */
  readonly signal?: AbortSignal | undefined;
}

const atOnce = 3;
/**
 * Two pauses allow three attempts at most: one at once, one after a second, one after three more.
 */
const retryAfterMs = [1_000, 3_000] as const;

/**
 * Rejects when any file fails or the account changes; files that were stored by then stay there,
 * and sending them again overwrites them in place.
 */
export const uploadAttachments = async (
  relay: RelayConnection,
  items: readonly UploadableAttachment[],
  owner: string,
  { onPercent, signal }: UploadOptions = {},
): Promise<readonly RemoteAttachment[]> => {
  await relay.requireUser(owner);
  const descriptors = validateAttachments(items.map(describeForComputer));
  // Checked for the whole batch before anything is sent. The size has to be the real length, since
  // progress is counted by it and the download compares against it.
  if (items.some(({ source, data, size }) => source !== "memory" || data.length !== size)) {
    throw new Error("请选择文件后发送 / Select attachment data before sending");
  }

  const progress = new BatchProgress(descriptors, onPercent);
  const uploadOne = async (descriptor: RemoteAttachment, index: number): Promise<RemoteAttachment> => {
    // A copy: the network layer may take its buffer away.
    const bytes = new Uint8Array(items[index]?.data ?? []);
    // The hash comes from the bytes about to be sent, whatever the descriptor held before, as both
    // the object's key and the later checksum depend on it.
    const attachment = { ...descriptor, sha256: await sha256Hex(bytes) };
    await relay.requireUser(owner, "Account changed");
    const upload = progress.begin(index);
    try {
      await putObject(relay, owner, { attachment, bytes, upload, signal });
      // Only now does the file count in full; the network's own reports stop at 99 percent of it.
      upload.reach(attachment.size);
    } finally {
      upload.dispose();
    }
    return attachment;
  };
  const uploaded = await mapWithConcurrency(descriptors, atOnce, uploadOne);
  await relay.requireUser(owner, "Account changed");
  return uploaded;
};

/** Adds up how much of each file has left. */
class BatchProgress {
  readonly #sizes: readonly number[];
  readonly #sent: number[];
  readonly #onPercent: UploadOptions["onPercent"];

  /**
   * Reports at once, so a listener hears 0 before the first byte leaves, or 100 if the batch holds
   * no bytes.
   */
  constructor(files: readonly RemoteAttachment[], onPercent: UploadOptions["onPercent"]) {
    this.#sizes = files.map(({ size }) => size);
    this.#sent = files.map(() => 0);
    this.#onPercent = onPercent;
    this.#report();
  }

  begin(index: number): UploadInProgress {
    const size = this.#sizes[index] ?? 0;
    // Takes the file's count so far, not an increment, so a repeated upload can set it back to 0.
    const reach = (bytes: number): void => {
      this.#sent[index] = bytes;
      this.#report();
    };
    // With nobody listening, nothing is registered and the request carries no extra header.
    if (!this.#onPercent) return { headers: {}, reach, dispose: () => undefined };
    // The last hundredth is the backend's word that all of it is there.
    const { id, dispose } = registerUploadProgress((loaded, total) =>
      reach(total === 0 ? 0 : Math.min(size * 0.99, (size * loaded) / total)),
    );
    return { headers: { [uploadProgressHeader]: id }, reach, dispose };
  }

  /**
   * Rounded down, so that 100 waits for the last byte. With files of 300 and 100 bytes, the first
   * one fully sent but unconfirmed gives 297 of 400, hence 74; its confirmation makes it 75.
   */
  #report(): void {
    const total = sum(this.#sizes);
    this.#onPercent?.(total === 0 ? 100 : Math.floor((sum(this.#sent) * 100) / total));
  }
}

interface UploadInProgress {
  /** With these, the request tells how far it is. */
  readonly headers: Readonly<Record<string, string>>;
  reach(bytes: number): void;
  dispose(): void;
}

const sum = (numbers: readonly number[]): number => numbers.reduce((total, number) => total + number, 0);

interface Upload {
  readonly attachment: RemoteAttachment;
  readonly bytes: Uint8Array;
  readonly upload: UploadInProgress;
  readonly signal: AbortSignal | undefined;
}

/**
 * Resolves once the object is stored. Throws if the account changed, the signal ended it, the
 * failure is final or the pauses are used up.
 */
const putObject = async (
  relay: RelayConnection,
  owner: string,
  { attachment, bytes, upload, signal }: Upload,
): Promise<void> => {
  const bucket = relay.clientOf(owner, signal).attachments;
  // `upsert` lets an attempt follow one that arrived but whose answer was lost: it writes the same
  // bytes to the same key.
  const options = { contentType: attachment.mediaType, upsert: true, headers: upload.headers };
  // A copy, because each retry takes one pause off the list.
  const pauses = [...retryAfterMs];
  for (;;) {
    await relay.requireUser(owner, "Account changed");
    // A returned error and a thrown one both end up as a value here, so that one path judges them.
    const failure = await bucket.upload(objectKey(owner, attachment), bytes, options).then(
      ({ error }) => error,
      (error: unknown) => error,
    );
    if (!failure) return;
    // Comes before the failure is judged, so that a cancelled upload ends with the signal's reason
    // and is neither retried nor reported as failed.
    signal?.throwIfAborted();
    const pause = pauses.shift();
    if (pause === undefined || !isRetryableUpload(failure)) {
      const reason = messageOf(failure) || "Unknown upload error";
      throw new Error(`附件上传失败 / Attachment upload failed: ${reason}`, { cause: failure });
    }
    await relay.wait(pause, signal);
    // The next attempt sends the file from its start, so the reported percentage may fall.
    upload.reach(0);
  }
};

/** By its content: the same bytes always lie in the same place, so that an upload can be repeated. */
const objectKey = (owner: string, { kind, sha256 }: RemoteAttachment): string =>
  `${owner}/${kind === "image" ? "remote-images" : "remote-files"}/${sha256}`;

/**
 * The time limit covers the whole batch, not each file. The result is all of the files or an
 * error.
 */
export const downloadAttachments = async (
  relay: RelayConnection,
  attachments: readonly RemoteAttachment[],
  owner: string,
  timeoutMs = 60_000,
): Promise<readonly MemoryAttachment[]> =>
  withTimeout(async (signal) => {
    const bucket = relay.clientOf(owner, signal).attachments;
    const downloaded = await mapWithConcurrency(validateAttachments(attachments), atOnce, async (attachment) => {
      await relay.requireUser(owner, "Account changed");
      const { data, error } = await bucket.download(objectKey(owner, attachment));
      if (!data) {
        throw new Error(`附件下载失败 / Attachment download failed: ${error?.message ?? "Missing attachment"}`);
      }
      const bytes = new Uint8Array(await data.arrayBuffer());
      // The length is compared first, as that costs nothing; the hash then finds changed bytes of
      // the same length.
      if (bytes.length !== attachment.size) throw createError(remoteFailures.attachmentSizeDiffers);
      if ((await sha256Hex(bytes)) !== attachment.sha256) throw createError(remoteFailures.attachmentChecksumDiffers);
      return { ...attachment, source: "memory", data: bytes } as const;
    });
    await relay.requireUser(owner, "Account changed");
    signal.throwIfAborted();
    return downloaded;
  }, timeoutMs);
