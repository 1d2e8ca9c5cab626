import { createStore, useStore } from "zustand";
import { messageOf } from "#engine/shared/errors.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { appStore } from "#ui/store/app-store.ts";
import type { DictationPhase } from "../dictation/use-dictation.ts";

/** The conversation by voice with an agent, for all parts of the composer that show it or must make way for it. */
export interface VoiceState {
  readonly phase: VoicePhase;
  /** The user has switched the microphone off. */
  readonly muted: boolean;
  readonly error: VoiceError | null;
  /** Null while there is none. */
  readonly conversation: VoiceConversation | null;
  /** A dictation has the microphone to itself. */
  readonly dictation: DictationPhase;
}

/** What went wrong last. It is of no interest anywhere else. */
export interface VoiceError {
  /** The `draftKey` of the place. */
  readonly key: string;
  /** As thrown; it is shown through `translateError`. */
  readonly text: string;
}

export type VoicePhase =
  | "idle"
  /** Its canvas is being prepared. */
  | "starting"
  | "connecting"
  | "active"
  /** The user has said all, and the agent has not. */
  | "ending";

export interface VoiceConversation {
  /** Aborts when the agent is to say its last words. */
  readonly finish: AbortController;
  /** Aborts when nobody is to hear anything any more. */
  readonly stop: AbortController;
  /** Called when a new card of the conversation is selected. */
  readonly onCardCreated: (() => void) | undefined;
}

export const voiceStore = createStore<VoiceState>(() => ({
  phase: "idle",
  muted: false,
  error: null,
  conversation: null,
  dictation: "idle",
}));

export const useVoiceStore = <Selected>(selector: (state: VoiceState) => Selected): Selected =>
  useStore(voiceStore, selector);

/** From the press that begins it. */
export const isVoiceLive = ({ phase }: VoiceState): boolean => phase !== "idle";

export const reportVoiceError = (error: unknown): void =>
  voiceStore.setState({ error: { key: currentDraftKey(appStore.getState()), text: messageOf(error) } });

/** Silences both sides at once. */
export const stopVoice = (): void => {
  const { conversation } = voiceStore.getState();
  if (!conversation) return;
  voiceStore.setState({ phase: "idle", muted: false, conversation: null });
  conversation.stop.abort();
};

export const resetVoiceStore = (): void => {
  stopVoice();
  voiceStore.setState(voiceStore.getInitialState(), true);
};
