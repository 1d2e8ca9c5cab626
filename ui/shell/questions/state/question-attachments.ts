/*
 * Adds picked or dropped files to the draft of a question set. Both ways in hand a collecting
 * function to addFiles, which marks the entry as busy, waits for the files, checks them against
 * the limits together with those already attached, and then writes the draft. A failure ends up as
 * the entry's error, and the draft keeps its earlier attachments.
 */
import { memoryFileAttachment } from "#engine/context/attachments/agent-attachments.ts";
import type { AttachmentIntake } from "#engine/context/attachments/attachment-intake.ts";
import { maxAttachmentBytes, maxAttachments } from "#engine/context/attachments/attachment-limits.ts";
import { pickText } from "#engine/language/language-store.ts";
import { translateError } from "#engine/language/translate-error.ts";
import type { UserInputRequest } from "#ui/store/app-state.ts";
import { storeSession } from "#ui/store/store-session.ts";
import { changeDraft, changeQuestionEntry, questionEntry } from "./question-store.ts";

type Asking = Pick<UserInputRequest, "id" | "mode">;
/**
 * Dropped files and finished attachments both have a size, so one check serves before and after
 * reading.
 */
type Sized = { readonly size: number };

/** Opens the phone's picker. An agent's computer takes files of any type, a chat images and PDFs. */
export const pickFiles = (request: Asking): Promise<void> =>
  addFiles(request, () => api.attachment.pick("file", request.mode !== "chat"));

export const addDroppedFiles = (request: Asking, files: readonly File[]): Promise<void> =>
  addFiles(request, async () => {
    // Before they are read: they may be larger than the phone's memory.
    assertFit(request, files);
    const read = await Promise.all(
      files.map(async (file) => ({
        name: file.name,
        mediaType: file.type,
        data: new Uint8Array(await file.arrayBuffer()),
      })),
    );
    if (request.mode === "chat") return api.attachment.prepareFiles(read);
    return { files: read.map(({ name, data }) => memoryFileAttachment(name, data)), errors: [] };
  });

/** All or none of them, so that an answer never goes out with half of what belongs to it. */
const addFiles = async (request: Asking, collect: () => Promise<AttachmentIntake>): Promise<void> => {
  const { id } = request;
  // One task at a time: files that come during another one are dropped without an error.
  if (questionEntry(id).task) return;
  const session = storeSession();
  changeQuestionEntry(id, { task: "attaching", error: null });
  try {
    const { files, errors } = await collect();
    // The entry belongs to the session that began this, so nothing is written once that has ended.
    if (session.ended) return;
    assertFit(request, files);
    // The draft is read again after the wait, so text typed in the meantime is kept.
    changeDraft(id, { attachments: [...questionEntry(id).draft.attachments, ...files] });
    // Errors returned beside the files are shown together; with none, the empty string becomes
    // null.
    changeQuestionEntry(id, { task: null, error: errors.map(translateError).join("; ") || null });
  } catch (error) {
    if (!session.ended) changeQuestionEntry(id, { task: null, error: translateError(error) });
  }
};

const assertFit = ({ id }: Asking, added: readonly Sized[]): void => {
  // What is attached already counts too, and both limits may be reached exactly.
  const files: readonly Sized[] = [...questionEntry(id).draft.attachments, ...added];
  const total = files.reduce((sum, { size }) => sum + size, 0);
  if (files.length <= maxAttachments && total <= maxAttachmentBytes) return;
  throw new Error(pickText("最多 10 个附件，合计不超过 50 MB", "Up to 10 attachments, 50 MB total"));
};
