import {
  addPendingAttachments,
  currentDraftKey,
  draftKey,
  removePendingAttachment,
} from "#ui/store/account/attachment-drafts.ts";
import { appStore } from "#ui/store/app-store.ts";
import { highlightPathIds } from "#ui/store/card-choice.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { isPlaceholder } from "#ui/store/sending/sent-card.ts";
import { type Draft, hasContent } from "./composer-mode.ts";
import { draftAt, draftText, setDraftText } from "./drafts.ts";

/** Puts back what did not get away, in front of what has been written since. */
export const returnDraft = (key: string, { text, attachments }: Draft): void => {
  setDraftText(key, joinTexts(text, draftText(key)));
  addPendingAttachments(attachments, key);
};

/**
 * For a message to a computer that does not get there, see `SendArguments`. As long as it can be read on its card, it comes
 * back only where nothing else has been begun. With the card goes the place of what was written below it.
 */
export const returnOf = (key: string, draft: Draft, onBack: (canvasId: string) => void = () => undefined) => {
  let hasReturned = false;
  return (sent: SendResult | null, isCardGone: boolean, mayHaveRun = false, heir?: string): void => {
    if (!sent) return;
    const home = sent.parentId === null ? draftKey(sent.canvasId, null) : key;
    if (!hasReturned && !mayHaveRun && (isCardGone || !hasContent(draftAt(home)))) {
      returnDraft(home, draft);
      onBack(sent.canvasId);
      hasReturned = true;
    }
    if (isCardGone) joinDrafts(draftKey(sent.canvasId, sent.nodeId), heir ?? home);
  };
};

/**
 * Where the reader writes now, if what is on screen has led on from that place; otherwise the place itself. Never below a
 * message that is still on its way: it may be taken back.
 */
export const placeInSight = (place: string): string => {
  const state = appStore.getState();
  const path = [...highlightPathIds(state.nodes, state.selectedNodeId)].filter((id) => !isPlaceholder({ id }));
  const [current = place, ...earlier] = path.map((selectedNodeId) => currentDraftKey({ ...state, selectedNodeId }));
  return earlier.includes(place) ? current : place;
};

const joinDrafts = (from: string, to: string): void => {
  const { text, attachments } = draftAt(from);
  setDraftText(to, joinTexts(draftText(to), text));
  setDraftText(from, "");
  for (const { id } of attachments) removePendingAttachment(id);
  addPendingAttachments(attachments, to);
};

const joinTexts = (first: string, second: string): string =>
  [first, second].filter((text) => /\S/.test(text)).join("\n");
