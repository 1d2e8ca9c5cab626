import { draftKey } from "#ui/store/account/attachment-drafts.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { draftText, setDraftText } from "../main/drafts.ts";

/** The cards sent from here to which no word of an answer has come yet, each with its question. */
const waiting = new Map<string, string>();

export const awaitAnswer = ({ nodeId }: SendResult, question: string): void => {
  waiting.set(nodeId, question);
  // A provider may have refused before the send had its own answer.
  settle(appStore.getState());
};

/**
 * A question that fails before any answer comes back into the field under its card, where one press sends it again. Its
 * files stay on the card, and go to the model with every message from there. Answers the function that ends the watch.
 */
export const returnUnansweredMessages = (): (() => void) => {
  const unsubscribe = appStore.subscribe(settle);
  return () => {
    unsubscribe();
    waiting.clear();
  };
};

const settle = ({ nodes }: AppState): void => {
  for (const [nodeId, question] of waiting) {
    const card = nodes.get(nodeId);
    if (!card || (card.status === "streaming" && !card.assistantMessage)) continue;
    waiting.delete(nodeId);
    const key = draftKey(card.canvasId, nodeId);
    if (card.status === "error" && !card.assistantMessage && !draftText(key)) setDraftText(key, question);
  }
};
