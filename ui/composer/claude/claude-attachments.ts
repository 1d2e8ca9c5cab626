/*
 * Decides which files a message to Claude Code may carry, and brings dropped or pasted ones into
 * the draft. The execution computer is asked about first, then the number and total size of the
 * files. A refusal is a text in the user's language, and null means that there is none. addFiles
 * puts both questions before reading anything, and hands the rules on to addToDraft along with the
 * work.
 */
import { maxAttachmentBytes, maxAttachments } from "#engine/context/attachments/attachment-limits.ts";
import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import { pickText } from "#engine/language/language-store.ts";
import type { DeviceSnapshot } from "#engine/remote/devices/device-records.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { appStore, openPrompt } from "#ui/store/app-store.ts";
import { agentTargetStore } from "../agent/target/agent-target.ts";
import { addToDraft } from "../draft/add-attachments.ts";
import type { AttachmentRules, Sized } from "../draft/attachment-rules.ts";

/** Files that are offered together are taken together, or not at all. */
export const claudeAttachmentRules: AttachmentRules = {
  forAgent: true,
  // Files already waiting count too: 8 waiting and 3 offered make 11, so all 3 are refused. An
  // empty offer is accepted whatever the refusal, so that nobody is told off for adding nothing.
  filter: (waiting, offered) => {
    const refusal = computerRefusal(computerInUse(), offered) ?? sizeRefusal([...waiting, ...offered]);
    return refusal === null || offered.length === 0
      ? { accepted: offered, refusals: [] }
      : { accepted: [], refusals: [refusal] };
  },
  askForPaper: () => openPrompt(pickText("输入 arXiv 编号或链接", "Enter an arXiv ID or URL")),
};

const computerInUse = (): DeviceSnapshot | undefined => agentTargetStore.getState().target?.device?.snapshot;

/** Why the computer takes no files, or not these; null when it does. */
export const computerRefusal = (
  computer: DeviceSnapshot | undefined,
  files: readonly Pick<PendingAttachment, "kind">[] = [],
): string | null => {
  if (!computer) return pickText("连接执行电脑后可添加附件。", "Connect the execution computer to add attachments.");
  const { claudeCode, imageUpload, fileUpload } = computer;
  // With no files, every() is true and the tools alone decide. That is how addFiles asks, before
  // the kinds are known.
  const isTaken = claudeCode?.tools && files.every(({ kind }) => (kind === "image" ? imageUpload : fileUpload));
  return isTaken ? null : pickText("请更新执行电脑的 App 以发送附件。", "Update the computer app to send attachments.");
};

const sizeRefusal = (files: readonly Sized[]): string | null => {
  const bytes = files.reduce((total, { size }) => total + size, 0);
  if (files.length <= maxAttachments && bytes <= maxAttachmentBytes) return null;
  // The numbers are written out in the text and have to change along with the two limits.
  return pickText("最多 10 个附件，合计不超过 50 MB", "Up to 10 attachments, 50 MB total");
};

/** Dropped or pasted files, of any type. */
export const addFiles = (files: readonly File[]): Promise<void> =>
  addToDraft(currentDraftKey(appStore.getState()), claudeAttachmentRules, async () => {
    // Before they are read: they may be larger than the phone's memory.
    const refusal = computerRefusal(computerInUse()) ?? sizeRefusal(files);
    if (refusal) return { files: [], errors: [refusal] };
    const offered = files.map(async (file) => ({
      name: file.name,
      mediaType: file.type,
      data: new Uint8Array(await file.arrayBuffer()),
    }));
    // Promise.all keeps the order of the files, and fails as a whole if one cannot be read.
    return api.attachment.prepareFiles(await Promise.all(offered), true);
  });
