import { useEffect } from "react";
import { maxAttachments } from "#engine/context/attachments/attachment-limits.ts";
import type { OfferedFile } from "#engine/host/api/data/attachment-api.ts";
import { attachmentFailures } from "#engine/language/failures/attachment-failures.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { onInterfaceEvent } from "#ui/shared/interface-events.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { appStore } from "#ui/store/app-store.ts";
import { addToDraft, rememberDraft } from "./add-attachments.ts";
import type { AttachmentRules } from "./attachment-rules.ts";

const maxFileMegabytes = 64;
const maxTotalMegabytes = 128;

/**
 * Adds files that were dropped on the window to the message that is being written. When the user has turned to another one
 * before they are read, they are forgotten.
 */
export const addDroppedFiles = (rules: AttachmentRules, files: readonly File[]): Promise<void> => {
  const isShown = rememberDraft();
  return addToDraft(currentDraftKey(appStore.getState()), rules, async () => {
    try {
      const { read, refusals } = await readDroppedFiles(files);
      const { files: prepared, errors } = await api.attachment.prepareFiles(read, rules.forAgent);
      return isShown() ? { files: prepared, errors: [...refusals, ...errors] } : null;
    } catch (error) {
      if (!isShown()) return null;
      throw error;
    }
  });
};

/** Takes over what is dropped on the window, which would otherwise follow the rules of a chat. */
export const useDroppedFiles = (take: (files: readonly File[]) => Promise<void>): void =>
  useEffect(
    () =>
      onInterfaceEvent("mossferry:drop-files", (files, event) => {
        event.preventDefault();
        void take(files);
      }),
    [take],
  );

interface DroppedFiles {
  readonly read: readonly OfferedFile[];
  readonly refusals: readonly string[];
}

/** One after the other, and none that is too large: together they may be larger than the phone's memory. */
const readDroppedFiles = async (files: readonly File[]): Promise<DroppedFiles> => {
  const read: OfferedFile[] = [];
  const refusals: string[] = [];
  let total = 0;
  if (files.length > maxAttachments)
    refusals.push(failureText(attachmentFailures.tooManyFiles, { count: maxAttachments }));
  for (const file of files.slice(0, maxAttachments)) {
    try {
      assertFits(file, total);
      // Fails for a folder.
      const data = new Uint8Array(await file.arrayBuffer());
      read.push({ name: file.name, mediaType: file.type, data });
      total += data.length;
    } catch (error) {
      refusals.push(`${file.name || "attachment"}:${messageOf(error)}`);
    }
  }
  return { read, refusals };
};

const assertFits = ({ size }: File, total: number): void => {
  if (size <= 0) throw createError(attachmentFailures.empty);
  if (size > maxFileMegabytes * mebibyte) {
    throw createError(attachmentFailures.fileTooLarge, { megabytes: maxFileMegabytes });
  }
  if (total + size > maxTotalMegabytes * mebibyte) {
    throw createError(attachmentFailures.togetherTooLarge, { megabytes: maxTotalMegabytes });
  }
};
