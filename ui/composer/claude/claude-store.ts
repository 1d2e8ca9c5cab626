import { createStore, useStore } from "zustand";
import type { ClaudeSessionEntry } from "#ui/agent/sessions/claude/claude-session-records.ts";
import type { ClaudeSessionSettings } from "./claude-settings.ts";

/** The choices made here for the next message to Claude Code. They outlast the view, which comes and goes with the panel. */
export interface ClaudeState {
  /** Those that were chosen last, or told by a computer. They hold on their canvas. */
  readonly settings: { readonly canvasId: string | null; readonly settings: ClaudeSessionSettings } | null;
  /** It holds in the place for which it was chosen, see `placeOf`. */
  readonly next: { readonly place: string; readonly message: NextMessage } | null;
}

/** What is special about one message. */
export interface NextMessage {
  readonly goal: boolean;
  /** Stands before the text. */
  readonly command: "batch" | "loop" | null;
  /** A session from the computer's history, with which a new canvas goes on. */
  readonly session: ClaudeSessionEntry | null;
}

export const plainMessage: NextMessage = { goal: false, command: null, session: null };

export const claudeStore = createStore<ClaudeState>(() => ({ settings: null, next: null }));

export const useClaudeStore = <Selected>(selector: (state: ClaudeState) => Selected): Selected =>
  useStore(claudeStore, selector);

export const resetClaudeStore = (): void => claudeStore.setState(claudeStore.getInitialState(), true);
