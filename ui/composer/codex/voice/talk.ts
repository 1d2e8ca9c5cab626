/*
 * Readies the place for a conversation by voice, then hands over to `converse`. A canvas is begun
 * if none is open, the cards are followed from there on, and without a selected card the canvas is
 * synced first. What fails up to that point ends in the banner, while a failure of `converse`
 * reaches the caller.
 */
import { draftKey } from "#ui/store/account/attachment-drafts.ts";
import { appStore, setBanner } from "#ui/store/app-store.ts";
import { beginCanvas } from "#ui/store/canvases/begin-canvas.ts";
import { untitledCanvas } from "#ui/store/canvases/canvas-list.ts";
import { cleanErrorMessage } from "#ui/store/error-text.ts";
import { carryReferencesTo } from "../../agent/references/reference-store.ts";
import { beginDraftSubmission, draftText } from "../../draft/drafts.ts";
import { type VoiceConversation, voiceStore } from "../../draft/voice-store.ts";
import { carryChoicesTo, codexOptions } from "../codex-choices.ts";
import { selectedCodex } from "../commands/selected-codex.ts";
import { converse } from "./converse.ts";
import { followVoiceCards } from "./follow-voice-cards.ts";

/** Talks with Codex, from the selected card on or on a canvas without cards, until the conversation has ended. */
export const talk = async (conversation: VoiceConversation): Promise<void> => {
  const { signal } = conversation.stop;
  const { currentCanvasId, selectedNodeId } = appStore.getState();
  try {
    if (currentCanvasId === null && !(await openNewCanvas())) return;
    // Follows only once the canvas is open, because it takes the selection and the cards of this
    // moment as its starting point.
    followVoiceCards(conversation);
    if (selectedNodeId === null) await showCanvasToComputer();
  } catch (error) {
    if (!signal.aborted) setBanner(cleanErrorMessage(error));
    return;
  }
  // A stop may have come during the sync. `converse` only listens for the abort to happen, and a
  // signal that has already aborted does not fire again, so it would open the microphone.
  if (signal.aborted) return;
  const run = selectedCodex();
  voiceStore.setState({ phase: "connecting" });
  await converse(conversation, run);
};

/** It puts the first card there. */
const showCanvasToComputer = async (): Promise<void> => {
  const { error } = await api.sync.now();
  // The sync hands back its failure as a value; thrown, it reaches the banner in `talk`.
  if (error) throw new Error(error);
};

/** What has been written and chosen goes along. False when the user is elsewhere by now. */
const openNewCanvas = async (): Promise<boolean> => {
  const key = draftKey(null, null);
  const settings = codexOptions()?.settings;
  const submission = beginDraftSubmission(key);
  try {
    const canvas = await beginCanvas(untitledCanvas(), (canvasId) => {
      carryReferencesTo(canvasId, draftText(key));
      submission.moveTo(draftKey(canvasId, null));
      if (settings) carryChoicesTo(canvasId, settings);
    });
    // The user may have opened another canvas while this one was being made.
    return canvas !== null && appStore.getState().currentCanvasId === canvas.id;
  } finally {
    submission.end();
  }
};
