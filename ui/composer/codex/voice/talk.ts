import { draftKey } from "#ui/store/account/attachment-drafts.ts";
import { appStore, setBanner } from "#ui/store/app-store.ts";
import { beginCanvas } from "#ui/store/canvases/begin-canvas.ts";
import { untitledCanvas } from "#ui/store/canvases/canvas-list.ts";
import { cleanErrorMessage } from "#ui/store/error-text.ts";
import { beginDraftSubmission, draftText } from "../../draft/drafts.ts";
import { type VoiceConversation, voiceStore } from "../../draft/voice-store.ts";
import { carryReferencesTo } from "../../references/reference-store.ts";
import { carryChoicesTo, codexOptions } from "../codex-choices.ts";
import { selectedCodex } from "../commands/codex-command-panel.ts";
import { converse } from "./converse.ts";
import { followVoiceCards } from "./follow-voice-cards.ts";

/** Talks with Codex, from the selected card on or on a canvas without cards, until the conversation has ended. */
export const talk = async (conversation: VoiceConversation): Promise<void> => {
  const { signal } = conversation.stop;
  if (appStore.getState().selectedNodeId === null && !(await prepareCanvas())) return;
  if (signal.aborted) return;
  const run = selectedCodex();
  followVoiceCards(conversation);
  voiceStore.setState({ phase: "connecting" });
  await converse(conversation, run);
};

/** The first card needs a canvas that the computer knows. False when that failed, or the user is elsewhere by now. */
const prepareCanvas = async (): Promise<boolean> => {
  try {
    const canvasId = appStore.getState().currentCanvasId ?? (await createCanvas());
    if (canvasId === null) return false;
    const { error } = await api.sync.now();
    if (error) throw new Error(error);
    return appStore.getState().currentCanvasId === canvasId;
  } catch (error) {
    setBanner(cleanErrorMessage(error));
    return false;
  }
};

/** What has been written and chosen goes along. Null when the account has changed. */
const createCanvas = async (): Promise<string | null> => {
  const key = draftKey(null, null);
  const settings = codexOptions()?.settings;
  const submission = beginDraftSubmission(key);
  try {
    const canvas = await beginCanvas(untitledCanvas(), (canvasId) => {
      carryReferencesTo(canvasId, draftText(key));
      submission.moveTo(draftKey(canvasId, null));
      if (settings) carryChoicesTo(canvasId, settings);
    });
    return canvas?.id ?? null;
  } finally {
    submission.end();
  }
};
