import { pickText } from "#engine/language/language-store.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { appStore, openConfirm } from "#ui/store/app-store.ts";
import { isLiveInputBlocked } from "#ui/store/sending/send-message.ts";
import { isSelectedStreaming } from "../../draft/canvas-facts.ts";
import { type Draft, hasContent } from "../../draft/composer-mode.ts";
import { draftStore } from "../../draft/draft-store.ts";
import { draftAt } from "../../draft/drafts.ts";
import { referencesIn } from "../references/reference-store.ts";

/** A command that makes a card waits for the one before. */
export const assertIdle = (): void => {
  const state = appStore.getState();
  const isSending = draftStore.getState().sendingKeys.has(currentDraftKey(state));
  if (isSending || isSelectedStreaming(state) || isLiveInputBlocked(state)) {
    throw new Error(pickText("请等待当前任务完成。", "Wait for the current task to finish."));
  }
};

/** Whether something waits to go along with the next message, which a command would leave behind. */
export const hasCompany = (): boolean => {
  const { text, attachments } = shownDraft();
  return hasContent({ text: "", attachments }) || referencesIn(text).length > 0;
};

const shownDraft = (): Draft => draftAt(currentDraftKey(appStore.getState()));

/** Whether the user wants it, and wants it still: another card may have been chosen while the question stood. */
export const confirmHere = async (question: string, answer: string): Promise<boolean> => {
  const key = currentDraftKey(appStore.getState());
  return (await openConfirm(question, answer)) && currentDraftKey(appStore.getState()) === key;
};
