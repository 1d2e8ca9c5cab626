/*
 * Decides which files a message to Codex may carry, from the computer's upload abilities and the
 * model's input kinds. The rules filter files as they are offered, while `canCodexRead` and the
 * notes judge the waiting ones again at sending. All of them rest on `isRefused`, so a change
 * there moves filter, send check and explanation together.
 */
import { maxAttachmentBytes } from "#engine/context/attachments/attachment-limits.ts";
import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import { pickText } from "#engine/language/language-store.ts";
import type { CodexModel, DeviceSnapshot } from "#engine/remote/devices/device-records.ts";
import { type AttachmentRules, filterByLimits } from "../draft/attachment-rules.ts";

/** What decides on the files that a message to Codex can take along. */
export interface CodexReader {
  /** Of the computer in use. */
  readonly abilities: Pick<DeviceSnapshot, "fileUpload" | "imageUpload">;
  /** Unknown until the computer is connected. */
  readonly model: Pick<CodexModel, "inputModalities"> | undefined;
}

export const codexAttachmentRules = (reader: CodexReader): AttachmentRules => ({
  forAgent: true,
  // Refused files are taken out before the limits are applied, so they use up no room that a later
  // file could have. Their refusals are listed first.
  filter: (waiting, offered) => {
    const { accepted, refusals } = filterByLimits(
      waiting,
      offered.filter((file) => !isRefused(file, reader)),
      maxAttachmentBytes,
    );
    const refused = offered.filter((file) => isRefused(file, reader));
    return { accepted, refusals: [...refused.map(refusalOf), ...refusals] };
  },
  pasteRefusal: takesNoImages(reader)
    ? pickText("当前 Codex 模型不支持图片输入", "The selected Codex model does not support image input")
    : undefined,
});

/** Whether the computer and the model can read all that waits. Images stay until the model is known. */
export const canCodexRead = (attachments: readonly PendingAttachment[], reader: CodexReader): boolean =>
  attachments.every((file) => !isRefused(file, reader) && (file.kind === "file" || reader.model !== undefined));

/**
 * The role tells a wait from an obstacle: "status" when connecting may be enough, "alert" when the
 * files cannot go as things stand.
 */
export interface AttachmentNote {
  readonly role: "status" | "alert";
  readonly text: string;
}

/** Why a message with these files cannot leave. The computer or the model may have changed since they were picked. */
export const codexAttachmentNotes = (
  attachments: readonly PendingAttachment[],
  reader: CodexReader,
): readonly AttachmentNote[] => {
  const notes: AttachmentNote[] = [];
  // Such an image is not refused, yet `canCodexRead` holds it back, so the reason needs a note of
  // its own. With a PDF beside it both notes appear, this one first.
  if (!reader.model && attachments.some(({ kind }) => kind === "image")) {
    const text = pickText(
      "图片已保留，请连接 Codex 后确认模型能力并发送。",
      "Images are retained. Connect Codex to check model capabilities and send.",
    );
    notes.push({ role: "status", text });
  }
  if (attachments.some((file) => isRefused(file, reader))) {
    const text = takesNoImages(reader)
      ? pickText(
          "当前 Codex 模型不接受图片，且 Codex Agent 不接受 PDF 或文本附件。请移除附件后再发送；本地 Codebase 仍可继续使用。",
          "The selected Codex model does not accept images, and Codex Agent does not accept PDF or text attachments. Remove attachments before sending; local codebases remain available.",
        )
      : pickText(
          "Codex Agent 只接受图片附件。请移除 PDF 或文本附件后再发送；本地 Codebase 仍可继续使用。",
          "Codex Agent only accepts image attachments. Remove PDF or text attachments before sending; local codebases remain available.",
        );
    notes.push({ role: "alert", text });
  }
  return notes;
};

/**
 * A file depends on the computer alone, whatever the model. A PDF is refused in each case. An
 * image is refused if the model takes none, or if the model is known and the computer cannot
 * upload images; with no model yet, both tests fail and it stays.
 */
const isRefused = ({ kind }: PendingAttachment, reader: CodexReader): boolean => {
  const { fileUpload, imageUpload } = reader.abilities;
  if (kind === "file") return !fileUpload;
  return kind !== "image" || takesNoImages(reader) || (reader.model !== undefined && !imageUpload);
};

/**
 * The comparison with false matters: an unknown model or a missing list gives undefined, which
 * does not count as a refusal. Only a list without "image", such as ["text"], does.
 */
const takesNoImages = ({ model }: CodexReader): boolean => model?.inputModalities?.includes("image") === false;

const refusalOf = ({ name, kind }: PendingAttachment): string =>
  kind === "file"
    ? pickText(
        `${name}:执行电脑尚未提供文件上传支持，请更新执行电脑的 App 并重新连接。`,
        `${name}: The execution computer does not advertise file upload support. Update its app and reconnect.`,
      )
    : pickText(`${name}:当前 Codex 不支持此附件`, `${name}: This attachment is not supported by the current Codex`);
