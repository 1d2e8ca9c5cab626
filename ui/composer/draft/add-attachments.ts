import type { ClipboardEvent } from "react";
import type { AttachmentIntake } from "#engine/context/attachments/attachment-intake.ts";
import { attachmentFailures } from "#engine/language/failures/attachment-failures.ts";
import { pickText } from "#engine/language/language-store.ts";
import { translateError } from "#engine/language/translate-error.ts";
import { createSerialQueue } from "#engine/shared/async.ts";
import { arxivHost } from "#engine/shared/build-settings.ts";
import { failureText } from "#engine/shared/failures.ts";
import { addPendingAttachments, currentDraftKey, getPendingAttachments } from "#ui/store/account/attachment-drafts.ts";
import { appStore, openPrompt, setBanner } from "#ui/store/app-store.ts";
import { cleanErrorMessage } from "#ui/store/error-text.ts";
import { storeSession } from "#ui/store/store-session.ts";
import type { AttachmentRules } from "./attachment-rules.ts";
import { isBrokenImage } from "./broken-image.ts";
import { draftStore } from "./draft-store.ts";
import { imagesIn, readPastedImages } from "./pasted-images.ts";

/** Opens the phone's picker. A choice that comes back to another card than it was made for is dropped. */
export const pickAttachments = (rules: AttachmentRules, kind: "image" | "file"): Promise<void> => {
  const isShown = rememberDraft();
  return addToDraft(shownKey(), rules, async () => {
    const intake = await api.attachment.pick(kind, rules.forAgent);
    return isShown() ? intake : null;
  });
};

/** Tells later whether the same message is still being written: no other card or canvas was chosen, and none begun. */
export const rememberDraft = (): (() => boolean) => {
  const key = shownKey();
  const { composerResetTick } = appStore.getState();
  return () => key === shownKey() && composerResetTick === appStore.getState().composerResetTick;
};

export const importArxivPaper = async (rules: AttachmentRules): Promise<void> => {
  const key = shownKey();
  const paper = (await (rules.askForPaper ?? askForPaper)())?.trim();
  if (paper) await addToDraft(key, rules, () => api.attachment.importArxiv(paper, rules.forAgent));
};

const askForPaper = async (): Promise<string | null> => {
  const answer = await openPrompt(
    pickText(`输入 arXiv 编号或 ${arxivHost} 论文链接：`, `Enter an arXiv ID or ${arxivHost} paper URL:`),
  );
  if (answer?.trim() === "") setBanner(pickText("请输入 arXiv 编号或链接", "Enter an arXiv ID or URL"));
  return answer;
};

/** Takes the images out of a paste. One without any goes into the field as text. */
export const onComposerPaste = (rules: AttachmentRules, event: ClipboardEvent): void => {
  const images = imagesIn(event.clipboardData);
  if (images.length === 0) return;
  event.preventDefault();
  if (rules.pasteRefusal) setBanner(rules.pasteRefusal);
  else void addPastedImages(rules, images);
};

/** One after the other, so that the limits of each paste count the images of the one before. */
const pastes = createSerialQueue();

export const addPastedImages = (rules: AttachmentRules, images: readonly File[]): Promise<void> => {
  const key = shownKey();
  const session = storeSession();
  const collect = async (): Promise<AttachmentIntake | null> => {
    const { accepted, refusals } = await readPastedImages(getPendingAttachments(key), images);
    if (session.ended) return null;
    const { files, errors } = await api.attachment.prepareClipboard(accepted);
    return { files, errors: [...refusals, ...errors] };
  };
  return pastes(() => addToDraft(key, rules, collect));
};

/**
 * Adds the collected files that the rules accept, and shows in one banner why the others were refused. No message leaves
 * until then. Null drops all.
 */
export const addToDraft = async (
  key: string,
  rules: AttachmentRules,
  collect: () => Promise<AttachmentIntake | null>,
): Promise<void> => {
  const session = storeSession();
  countPreparing(1);
  try {
    const intake = await collect();
    const damaged = await Promise.all((intake?.files ?? []).map(isBrokenImage));
    if (!intake || session.ended) return;
    const sound = intake.files.filter((_, index) => !damaged[index]);
    const damages = intake.files.flatMap(({ name }, index) =>
      damaged[index] ? `${name}:${failureText(attachmentFailures.imageDamaged)}` : [],
    );
    const { accepted, refusals } = rules.filter(getPendingAttachments(key), sound);
    if (accepted.length > 0) addPendingAttachments(accepted, key);
    // One by one: the translation knows some of them by where they end.
    const errors = [...intake.errors, ...damages].map(translateError);
    const told = [...errors, ...refusals];
    if (told.length > 0) setBanner(told.join(pickText(";", "; ")));
  } catch (error) {
    if (!session.ended) setBanner(cleanErrorMessage(error));
  } finally {
    countPreparing(-1);
  }
};

const countPreparing = (change: number): void =>
  draftStore.setState(({ preparing }) => ({ preparing: Math.max(0, preparing + change) }));

const shownKey = (): string => currentDraftKey(appStore.getState());
