import type { ClipboardEvent } from "react";
import type { AttachmentIntake } from "#engine/context/attachments/attachment-intake.ts";
import type { PickedAttachment } from "#engine/context/attachments/attachment-store.ts";
import { translateAttachmentMessage } from "#engine/language/attachment-messages.ts";
import { getLanguage, pickText } from "#engine/language/language-store.ts";
import { createSerialQueue } from "#engine/shared/async.ts";
import { arxivHost } from "#engine/shared/build-settings.ts";
import { addPendingAttachments, currentDraftKey, getPendingAttachments } from "#ui/store/account/attachment-drafts.ts";
import { appStore, openPrompt, setBanner } from "#ui/store/app-store.ts";
import { cleanErrorMessage } from "#ui/store/error-text.ts";
import { storeSession } from "#ui/store/store-session.ts";
import { composerStore } from "../main/composer-store.ts";
import { isBrokenImage } from "./broken-image.ts";
import { filterAttachments, readPastedImages } from "./intake-filter.ts";

/** Opens the phone's picker. A choice that comes back to another card than it was made for is dropped. */
export const pickAttachments = (kind: "image" | "file"): Promise<void> => {
  const key = shownKey();
  return prepare(async () => {
    const intake = await api.attachment.pick(kind, false);
    return key === shownKey() ? admit(key, intake) : [];
  });
};

export const importArxivPaper = async (): Promise<void> => {
  const key = shownKey();
  const answer = await openPrompt(
    pickText(`输入 arXiv 编号或 ${arxivHost} 论文链接：`, `Enter an arXiv ID or ${arxivHost} paper URL:`),
  );
  if (answer === null) return;
  const paper = answer.trim();
  if (!paper) return setBanner(pickText("请输入 arXiv 编号或链接", "Enter an arXiv ID or URL"));
  await prepare(async () => admit(key, await api.attachment.importArxiv(paper)));
};

/** Takes the images out of a paste. One without any goes into the field as text. */
export const onComposerPaste = (event: ClipboardEvent): void => {
  const images = [...event.clipboardData.items].flatMap((item) =>
    item.kind === "file" && item.type.startsWith("image/") ? (item.getAsFile() ?? []) : [],
  );
  if (images.length === 0) return;
  event.preventDefault();
  void addPastedImages(images);
};

/** One after the other, so that the limits of each paste count the images of the one before. */
const pastes = createSerialQueue();

export const addPastedImages = (images: readonly File[]): Promise<void> => {
  const key = shownKey();
  const session = storeSession();
  const add = async (): Promise<readonly string[]> => {
    const { accepted, refusals } = await readPastedImages(getPendingAttachments(key), images);
    if (session.ended) return [];
    const intake = await api.attachment.prepareClipboard(accepted);
    return [...refusals, ...(await admit(key, intake))];
  };
  return prepare(() => pastes(add));
};

/** Holds the message back while files are read, and shows in one banner all that was said against them. */
const prepare = async (work: () => Promise<readonly string[]>): Promise<void> => {
  const session = storeSession();
  countPreparing(1);
  const refusals = await work().catch((error) => [cleanErrorMessage(error)]);
  countPreparing(-1);
  if (refusals.length > 0 && !session.ended) setBanner(refusals.join(pickText(";", "; ")));
};

const countPreparing = (change: number): void =>
  composerStore.setState(({ preparing }) => ({ preparing: Math.max(0, preparing + change) }));

/** Adds what fits to the draft, and answers why the rest was not added. */
const admit = async (key: string, { files, errors }: AttachmentIntake): Promise<readonly string[]> => {
  const session = storeSession();
  // Files of no known kind come only from the pickers for agents.
  const forChat = files.filter((file): file is PickedAttachment => file.kind !== "file");
  const isBroken = await Promise.all(forChat.map(isBrokenImage));
  if (session.ended) return [];
  const sound = forChat.filter((_, index) => !isBroken[index]);
  const damages = forChat.flatMap(({ name }, index) => (isBroken[index] ? `${name}:图片内容损坏或无法读取尺寸` : []));
  const { accepted, refusals } = filterAttachments(getPendingAttachments(key), sound);
  if (accepted.length > 0) addPendingAttachments(accepted, key);
  return [...[...errors, ...damages].map((error) => translateAttachmentMessage(error, getLanguage())), ...refusals];
};

const shownKey = (): string => currentDraftKey(appStore.getState());
