import type { MemoryAttachment } from "#engine/context/attachments/agent-attachments.ts";
import { importArxivAttachment } from "#engine/context/attachments/arxiv-import.ts";
import {
  type AttachmentIntake,
  prepareClipboardImages,
  prepareDroppedFiles,
  runAttachmentPicker,
} from "#engine/context/attachments/attachment-intake.ts";
import type { PickedAttachment } from "#engine/context/attachments/attachment-store.ts";
import type { PickerKind } from "#engine/context/attachments/file-picker.ts";
import { openAttachmentBytes } from "#engine/context/attachments/open-attachment.ts";
import type { CodebaseImportPhase, CodebaseWorkspaceView } from "#engine/context/codebase/codebase-records.ts";
import { attachmentFailures } from "#engine/language/failures/attachment-failures.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { createError } from "#engine/shared/failures.ts";
import type { CardAttachment } from "#engine/store/records/attachment-record.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";
import { desktopOnly } from "../agents/desktop-only.ts";

export type AttachmentApi = ReturnType<typeof createAttachmentApi>;

/** An attachment of a card, or one that was picked and not sent yet. */
export type AttachmentReference = CardAttachmentReference | { readonly pending: PendingAttachment };

export interface CardAttachmentReference {
  readonly nodeId: string;
  readonly attachmentId: string;
}

/** Picked for a chat, or for an agent. */
export type PendingAttachment = PickedAttachment | MemoryAttachment;

/** A file that was dropped or pasted. */
export interface OfferedFile {
  readonly name: string;
  readonly mediaType: string;
  readonly data: Uint8Array;
}

export interface CodebaseIntake {
  /** Null when it could not be imported; the errors then say why. */
  readonly workspace: CodebaseWorkspaceView | null;
  readonly errors: readonly string[];
  /** Whether it was downloaded for this call. Otherwise it was here, and may be in use elsewhere. */
  readonly created: boolean;
}

export const createAttachmentApi = ({
  platform,
  repo,
  attachments,
  codebases,
  sync,
}: Pick<WorkspaceServices, "platform" | "repo" | "attachments" | "codebases" | "sync">) => {
  const find = async ({ nodeId, attachmentId }: CardAttachmentReference): Promise<CardAttachment | undefined> =>
    (await repo.getNode(nodeId))?.attachments.find(({ id }) => id === attachmentId);

  /** A sync looks for what is not here: another device may have added it a moment ago. */
  const findAnywhere = async (
    reference: AttachmentReference,
  ): Promise<PendingAttachment | CardAttachment | undefined> => {
    if ("pending" in reference) return reference.pending;
    const known = await find(reference);
    if (known) return known;
    await sync.syncNow(true);
    return find(reference);
  };

  const bytesOf = async (file: PendingAttachment | CardAttachment): Promise<Uint8Array> =>
    "data" in file ? file.data : attachments.readAvailable(file);

  return {
    ...desktopOnly.attachment,

    /** Lets the user pick files. An agent takes files of any type, and videos; a chat takes images and PDFs. */
    pick: (kind: PickerKind, forAgent?: boolean): Promise<AttachmentIntake> =>
      runAttachmentPicker(platform, kind, forAgent),

    /** Fetches a paper by its number or link. An agent takes it as a file like any other. */
    importArxiv: (paper: string, forAgent?: boolean): Promise<AttachmentIntake> =>
      importArxivAttachment(platform.http, paper, forAgent),

    /** Imports a public repository by its address, for the next message. */
    readOnlineCodebase: async (
      address: string,
      onProgress?: (progress: CodebaseImportPhase) => void,
    ): Promise<CodebaseIntake> => {
      let created = false;
      try {
        const workspace = await codebases.registerOnline(address, (progress) => {
          created ||= progress.phase === "cloning";
          onProgress?.(progress);
        });
        return { workspace, errors: [], created };
      } catch (error) {
        return { workspace: null, errors: [messageOf(error)], created: false };
      }
    },

    /** Takes what was dropped or pasted. An agent takes files of any type, a chat images and PDFs. */
    prepareFiles: (files: readonly OfferedFile[], forAgent?: boolean): Promise<AttachmentIntake> =>
      prepareDroppedFiles(files, forAgent),

    prepareClipboard: (images: readonly OfferedFile[]): Promise<AttachmentIntake> => prepareClipboardImages(images),

    /** An object address of a small copy of a card's image, for the caller to revoke; null when there is none here. */
    read: async (nodeId: string, attachmentId: string): Promise<string | null> => {
      const attachment = await find({ nodeId, attachmentId });
      return attachment ? attachments.preview(attachment) : null;
    },

    /** An object address of the whole image, for the caller to revoke. */
    image: async (reference: AttachmentReference): Promise<string> => {
      const image = await findAnywhere(reference);
      if (image?.kind !== "image") throw createError(attachmentFailures.imageNotOpened);
      return URL.createObjectURL(new Blob([new Uint8Array(await bytesOf(image))], { type: image.mediaType }));
    },

    /** Shows the file in the phone's app for its type. */
    open: async (reference: AttachmentReference): Promise<void> => {
      const file = await findAnywhere(reference);
      if (!file) throw createError(attachmentFailures.notOpened);
      await openAttachmentBytes(platform, file.name, file.mediaType, await bytesOf(file));
    },
  };
};
