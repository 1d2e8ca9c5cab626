import {
  addPendingAttachments,
  currentDraftKey,
  draftKey,
  getPendingAttachments,
  pendingAttachmentsFor,
  removePendingAttachment,
} from "#ui/store/account/attachment-drafts.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { cancelNode } from "#ui/store/sending/cancel-card.ts";
import { send } from "#ui/store/sending/send-message.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { chatOptionsOf } from "../chat/chat-settings.ts";
import { canvasFactsOf, isSelectedStreaming, selectedCard } from "../main/canvas-facts.ts";
import { composerStore } from "../main/composer-store.ts";
import { beginDraftSubmission, type DraftSubmission, draftText } from "../main/drafts.ts";
import { awaitAnswer } from "./unanswered-messages.ts";

/**
 * Sends the draft that is shown, with its files, from the selected card. Null when nothing went out: the draft is then
 * still there, and if something failed, the banner says what.
 */
export const submitDraft = async (): Promise<SendResult | null> => {
  const state = appStore.getState();
  const key = currentDraftKey(state);
  const content = draftText(key).trim();
  const attachments = pendingAttachmentsFor(state, key);
  const options = chatOptionsOf(state, composerStore.getState());
  if (!options || (!content && attachments.length === 0) || !isReady(state, key)) return null;

  const { providerId, model, webSearch, effort } = options;
  const submission = beginDraftSubmission(key);
  try {
    const sent = await send({
      content,
      providerId,
      model,
      attachments,
      webSearch,
      canvasWebSearch: webSearch,
      reasoningEffort: effort,
      onCanvasCreated: (canvasId) => submission.moveTo(draftKey(canvasId, null)),
      target: { canvasId: state.currentCanvasId, parentId: selectedCard(state)?.id ?? null },
    });
    if (!sent) return null;
    submission.clear();
    for (const { id } of attachments) removePendingAttachment(id);
    if (sent.parentId === null) moveToFirstCard(submission, sent);
    awaitAnswer(sent, content);
    return sent;
  } finally {
    submission.end();
  }
};

const isReady = (state: AppState, key: string): boolean => {
  const { sendingKeys, preparing } = composerStore.getState();
  const { hasCards, belongsToAgent } = canvasFactsOf(state);
  if (belongsToAgent || sendingKeys.has(key) || preparing > 0) return false;
  return !hasCards || (selectedCard(state) !== undefined && !isSelectedStreaming(state));
};

/** With its first card a canvas is never shown empty again. What was written or pasted meanwhile goes to that card. */
const moveToFirstCard = (submission: DraftSubmission, { canvasId, nodeId }: SendResult): void => {
  const cardKey = draftKey(canvasId, nodeId);
  submission.moveTo(cardKey);
  for (const attachment of getPendingAttachments(draftKey(canvasId, null))) {
    removePendingAttachment(attachment.id);
    addPendingAttachments([attachment], cardKey);
  }
};

export const stopCurrentTurn = (): void => {
  const card = selectedCard(appStore.getState());
  if (card?.status === "streaming") void cancelNode(card.id);
};
