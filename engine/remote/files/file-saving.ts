/*
 * Saves or previews a file from a signed address in one of three ways, chosen by what the platform
 * offers. With native transfers, the phone downloads the file and only progress passes through
 * here. With `files` alone, the page downloads the bytes, checks size and digest, and hands them
 * over. With neither, saving goes through the browser. A later opening needs the `uri` that the
 * first two ways can return.
 */
import { openAttachmentBytes, openInBrowser } from "#engine/context/attachments/open-attachment.ts";
import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import type { FileDriver, Platform, SavedFile } from "#engine/platform/platform.ts";
import type { DeliveryProgress } from "#engine/shared/event-hub.ts";
import { createError } from "#engine/shared/failures.ts";
import { digestFile } from "#engine/shared/file-digest.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { readNumber, readOneOf, readOr, readRecord } from "#engine/shared/read-data.ts";
import type { TransferredFile } from "../commands/command-result.ts";
import { downloadFile, type ReportProgress } from "./file-download.ts";

export interface SavedTransfer extends SavedFile {
  readonly saved: boolean;
  /** The phone has the file, but has shown nothing of it yet. */
  readonly openAfterSave?: boolean;
}

type FilePlatform = Pick<Platform, "files" | "http">;

/** Keeps a file of a computer on this device, from an address that the backend has signed. */
export const saveTransferredFile = async (
  platform: FilePlatform,
  file: TransferredFile,
  url: string,
  onProgress?: ReportProgress,
): Promise<SavedTransfer> => {
  const { files } = platform;
  // Asked first, because a platform with native transfers also has `files` and would otherwise
  // match the next case too.
  if (files?.transfers) return transferNatively(files.transfers, "save", file, url, onProgress);
  const bytes = await downloadChecked(platform, file, url, onProgress);
  // The hand-over does not open the file, so `openAfterSave` tells the caller that this is still
  // to be done.
  if (files) return { saved: true, openAfterSave: true, ...(await handOver(platform, file, bytes)) };
  // No `uri` comes back from here, so the caller has nothing to open later.
  await openInBrowser(file.name, "application/octet-stream", bytes, true);
  return { saved: true };
};

/** Puts a file of a computer where this device can show it. */
export const previewTransferredFile = async (
  platform: FilePlatform,
  file: TransferredFile,
  url: string,
  onProgress?: ReportProgress,
): Promise<SavedTransfer> => {
  const transfers = platform.files?.transfers;
  if (transfers) return transferNatively(transfers, "preview", file, url, onProgress);
  const bytes = await downloadChecked(platform, file, url, onProgress);
  // Leaves out `openAfterSave`, unlike saving.
  return { saved: true, ...(await handOver(platform, file, bytes)) };
};

/** Shows a file that the phone saved earlier. */
export const openDownloadedFile = async ({ files }: Pick<Platform, "files">, uri: string): Promise<void> => {
  if (!files) throw new Error("请从下载目录打开文件 / Open the file from Downloads");
  await files.open({ uri });
};

/** The phone downloads the file by itself, and checks its size and digest. */
const transferNatively = async (
  transfers: NonNullable<FileDriver["transfers"]>,
  method: "save" | "preview",
  { name, size, sha256 }: TransferredFile,
  url: string,
  onProgress: ReportProgress | undefined,
): Promise<SavedTransfer> => {
  // The listener hears the events of other transfers too; this id picks out its own.
  const requestId = newId();
  // Awaited before the transfer starts, so that its first events are not missed.
  const stopListening = await transfers.onProgress((event) => {
    const progress = event.requestId === requestId && readProgress(event);
    if (progress) onProgress?.(progress);
  });
  try {
    const answer = await transfers[method]({ requestId, url, name, size, sha256 });
    // `saved` stands after the spread, so that anything but a plain true in the answer, even a
    // missing value, becomes false.
    return { ...answer, saved: answer.saved === true };
  } finally {
    // In `finally`, so that a failed transfer leaves no listener behind.
    stopListening();
  }
};

/**
 * A phase outside the list is taken for "downloading", so an event with an unfamiliar phase still
 * moves the progress.
 */
const readProgress = readRecord<DeliveryProgress>(
  { phase: readOr(readOneOf(["preparing", "downloading", "saving"]), "downloading") },
  { percent: readNumber, uploadPercent: readNumber },
);

const downloadChecked = async (
  platform: FilePlatform,
  { size, sha256 }: TransferredFile,
  url: string,
  onProgress: ReportProgress | undefined,
): Promise<Uint8Array<ArrayBuffer>> => {
  const downloaded = await downloadFile(platform, url, size, onProgress);
  // Told before the checks, so a caller may see "saving" and still get an error.
  onProgress?.({ phase: "saving", percent: 100 });
  if (downloaded.length !== size) throw createError(remoteFailures.fileSizeDiffers);
  // From here on the bytes that `digestFile` gives back are used, not `downloaded`.
  const file = await digestFile(downloaded);
  if (file.sha256 !== sha256) throw createError(remoteFailures.fileChecksumDiffers);
  return file.bytes;
};

/**
 * The last argument keeps the file from being opened. The type is a general one for every file, so
 * only the name hints at its content.
 */
const handOver = (platform: FilePlatform, { name }: TransferredFile, bytes: Uint8Array): Promise<SavedFile> =>
  openAttachmentBytes(platform, name, "application/octet-stream", bytes, false);
