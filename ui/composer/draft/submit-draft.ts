import {
  addPendingAttachments,
  currentDraftKey,
  draftKey,
  getPendingAttachments,
  removePendingAttachment,
} from "#ui/store/account/attachment-drafts.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { cancelNode } from "#ui/store/sending/cancel-card.ts";
import { send } from "#ui/store/sending/send-message.ts";
import type { MessageToSend, SendResult } from "#ui/store/sending/send-types.ts";
import { canvasFactsOf, isSelectedStreaming, selectedCard } from "./canvas-facts.ts";
import { type ComposerMode, type Draft, hasContent } from "./composer-mode.ts";
import { draftStore } from "./draft-store.ts";
import { beginDraftSubmission, type DraftSubmission, draftAt } from "./drafts.ts";
import { returnOf } from "./returned-drafts.ts";
import { stopVoice } from "./voice-store.ts";

/**
 * Sends the draft that is shown, as the mode composes it, from the selected card. A mode may also put something else in
 * its place, such as a command. Null when nothing went out: the draft is then still there, and if something failed, the
 * banner says what. `onBack` is called if it comes back later, when its computer did not get it.
 */
export const submitDraft = async (
  mode: Pick<ComposerMode, "name" | "canSend">,
  compose: (draft: Draft) => MessageToSend | null,
  onBack?: (canvasId: string) => void,
): Promise<SendResult | null> => {
  const state = appStore.getState();
  const key = currentDraftKey(state);
  const draft = draftAt(key);
  if (!isFree(state, key, mode) || !mode.canSend(draft)) return null;
  const message = compose(draft);
  if (!message || !hasContent({ text: message.content, attachments: message.attachments ?? [] })) return null;

  const submission = beginDraftSubmission(key);
  const takeBack = returnOf(key, draft, onBack);
  try {
    const sending = send({
      ...message,
      onCanvasCreated: (canvasId) => {
        submission.moveTo(draftKey(canvasId, null));
        message.onCanvasCreated?.(canvasId);
      },
      // It may fail so quickly that the draft is not cleared yet.
      onReturned: async (...how) => takeBack(await sending, ...how),
      target: { canvasId: state.currentCanvasId, parentId: selectedCard(state)?.id ?? null },
    });
    const sent = await sending;
    if (!sent) return null;
    submission.clear();
    for (const { id } of draft.attachments) removePendingAttachment(id);
    if (sent.parentId === null) moveToFirstCard(submission, sent);
    return sent;
  } finally {
    submission.end();
  }
};

/** Whether a message of this mode can begin here now: a press may come later than the view that it was meant for. */
const isFree = (state: AppState, key: string, { name }: Pick<ComposerMode, "name">): boolean => {
  const { sendingKeys, preparing } = draftStore.getState();
  const { hasCards, boundMode = name } = canvasFactsOf(state);
  if (boundMode !== name || sendingKeys.has(key) || preparing > 0) return false;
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

/** Also silences an agent that speaks, and takes back a message that did not get to its computer. */
export const stopCurrentTurn = (): void => {
  stopVoice();
  const card = selectedCard(appStore.getState());
  if (card) void cancelNode(card.id);
};
