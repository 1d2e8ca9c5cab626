/*
 * Holds the one conversation by voice in `voiceStore` and tells views whether one can begin where
 * the user is. `start` puts the conversation there, loads the code for talking and waits for
 * `talk`; `end` only asks it to finish. Two signals keep these apart: `finish` lets the agent
 * speak to its end, `stop` breaks off at once. When `start` is through, whatever the reason, the
 * conversation is stopped.
 */
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { lateCode } from "#ui/store/on-demand.tsx";
import { isPlaceholder } from "#ui/store/sending/sent-card.ts";
import { type AgentTarget, useAgentTarget } from "../../agent/target/agent-target.ts";
import { onLeaving } from "../../dictation/on-leaving.ts";
import { selectedCard } from "../../draft/canvas-facts.ts";
import {
  reportVoiceError,
  stopVoice,
  useVoiceStore,
  type VoiceConversation,
  type VoicePhase,
  voiceStore,
} from "../../draft/voice-store.ts";
import { useCodexOptions } from "../codex-choices.ts";

/** All that is needed only once somebody talks. */
export const voiceCode = lateCode(async () => {
  const [{ talk }, { VoiceStatus }] = await Promise.all([import("./talk.ts"), import("./voice-status.tsx")]);
  return { talk, VoiceStatus };
});

export interface VoiceConversationController {
  /** A conversation could begin here. */
  readonly available: boolean;
  readonly phase: VoicePhase;
  /** Why the last one here has ended. */
  readonly error: string | null;
  readonly start: (onCardCreated: VoiceConversation["onCardCreated"]) => Promise<void>;
  /** The agent still says its last words. */
  readonly end: () => void;
}

/** The conversation by voice with Codex. There is one at most, and it outlasts the views that show it. */
export const useVoiceConversation = (): VoiceConversationController => {
  const phase = useVoiceStore((state) => state.phase);
  const key = useAppStore(currentDraftKey);
  // An error belongs to the draft key it was reported under, so it disappears elsewhere and shows
  // again on return.
  const error = useVoiceStore((state) => (state.error?.key === key ? state.error.text : null));
  const isDictating = useVoiceStore(({ dictation }) => dictation !== "idle");
  const target = useAgentTarget((state) => state.target);
  const hasModel = useCodexOptions()?.model !== undefined;
  const canTalk = useAppStore((state) => reachesVoice(state, target, hasModel));
  return { available: canTalk && !isDictating, phase, error, start, end };
};

/** Whether the Codex that would answer a message from here can talk. */
const reachesVoice = (state: AppState, target: AgentTarget | null, hasModel: boolean): boolean => {
  if (!target?.online || !target.device) return false;
  const { snapshot } = target.device;
  // A new session has no card to judge by, so it needs a model and a directory; one of blanks
  // only, such as "  ", counts as none.
  if (target.newSession) {
    return Boolean(snapshot.ready && snapshot.voiceStart && hasModel && target.directory.trim());
  }
  const card = selectedCard(state);
  const isCodex = card?.providerId === codexAgentProviderId && !isPlaceholder(card);
  return isCodex && target.state === "ready" && snapshot.voice === true;
};

const start: VoiceConversationController["start"] = async (onCardCreated) => {
  // The conversation is stored before the first wait, so a second press during the loading ends
  // here.
  if (voiceStore.getState().conversation || document.hidden) return;
  const conversation = { finish: new AbortController(), stop: new AbortController(), onCardCreated };
  const { signal } = conversation.stop;
  const place = currentDraftKey(appStore.getState());
  voiceStore.setState({ conversation, phase: "starting", muted: false, error: null });
  const stopWatching = onLeaving(stopVoice, "last");
  try {
    const { talk } = await voiceCode.load();
    // If the user has moved on while the code was loading, `talk` is left out and the conversation
    // is stopped below.
    const isHere = currentDraftKey(appStore.getState()) === place;
    if (isHere && !signal.aborted) await talk(conversation);
  } catch (error) {
    if (!signal.aborted) reportVoiceError(error);
  } finally {
    stopWatching();
    // Already aborted means somebody else has stopped it, and by now the store may hold a newer
    // conversation.
    if (!signal.aborted) stopVoice();
  }
};

/**
 * Does not touch `stop`: once connected, `converse` goes on until the last words are played, and
 * before that it closes at once.
 */
const end = (): void => voiceStore.getState().conversation?.finish.abort();
