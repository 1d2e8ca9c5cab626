import { resetLiveInputStore } from "./agent/live-input/live-input-store.ts";
import { resetReferenceStore } from "./agent/references/reference-store.ts";
import { resetChatStore } from "./chat/chat-store.ts";
import { resetClaudeStore } from "./claude/claude-store.ts";
import { resetCodexStore } from "./codex/codex-store.ts";
import { resetDraftStore } from "./draft/draft-store.ts";
import { resetVoiceStore } from "./draft/voice-store.ts";

/** Leaves nothing of one account for the next. Every mode with choices of its own has its line here. */
export const resetComposer = (): void => {
  resetDraftStore();
  resetVoiceStore();
  resetChatStore();
  resetCodexStore();
  resetClaudeStore();
  resetLiveInputStore();
  resetReferenceStore();
};
