import { maxAttachmentBytes, maxAttachments } from "#engine/context/attachments/attachment-limits.ts";
import type { PendingAttachment } from "#engine/host/api/data/attachment-api.ts";
import { pickText } from "#engine/language/language-store.ts";
import type { DeviceSnapshot } from "#engine/remote/devices/device-records.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { appStore } from "#ui/store/app-store.ts";
import { agentTargetStore } from "../agent/target/agent-target.ts";
import { addToDraft } from "../draft/add-attachments.ts";
import type { AttachmentRules, Sized } from "../draft/attachment-rules.ts";

/** Files that are offered together are taken together, or not at all. */
export const claudeAttachmentRules: AttachmentRules = {
  forAgent: true,
  filter: (waiting, offered) => {
    const refusal = areTaken(offered, computerInUse()) ? sizeRefusal([...waiting, ...offered]) : outdatedApp();
    return refusal === null ? { accepted: offered, refusals: [] } : { accepted: [], refusals: [refusal] };
  },
};

const computerInUse = (): DeviceSnapshot | undefined => agentTargetStore.getState().target?.device?.snapshot;

/** Whether the computer's app is new enough for files. */
export const takesFiles = (computer: DeviceSnapshot | undefined): boolean => computer?.claudeCode?.tools === true;

export const areTaken = (
  files: readonly Pick<PendingAttachment, "kind">[],
  computer: DeviceSnapshot | undefined,
): boolean =>
  files.every(({ kind }) => takesFiles(computer) && (kind === "image" ? computer?.imageUpload : computer?.fileUpload));

export const outdatedApp = (): string =>
  pickText("请更新执行电脑的 App 以发送附件。", "Update the computer app to send attachments.");

const sizeRefusal = (files: readonly Sized[]): string | null => {
  const bytes = files.reduce((total, { size }) => total + size, 0);
  if (files.length <= maxAttachments && bytes <= maxAttachmentBytes) return null;
  return pickText("最多 10 个附件，合计不超过 50 MB", "Up to 10 attachments, 50 MB total");
};

/** Dropped or pasted files, of any type. */
export const addFiles = (files: readonly File[]): Promise<void> =>
  addToDraft(currentDraftKey(appStore.getState()), claudeAttachmentRules, async () => {
    // Before they are read: they may be larger than the phone's memory.
    const refusal = takesFiles(computerInUse()) ? sizeRefusal(files) : outdatedApp();
    if (refusal) return { files: [], errors: [refusal] };
    const offered = files.map(async (file) => ({
      name: file.name,
      mediaType: file.type,
      data: new Uint8Array(await file.arrayBuffer()),
    }));
    return api.attachment.prepareFiles(await Promise.all(offered), true);
  });
