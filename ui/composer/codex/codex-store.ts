import { createStore, useStore } from "zustand";
import type { CollaborationMode, RemoteSettings } from "#engine/remote/commands/envelope.ts";

/** The choices made here for the next message to Codex. They outlast the view, which comes and goes with the panel. */
export interface CodexState {
  /** By canvas, or `noCanvas`. */
  readonly toggles: ReadonlyMap<string, CodexToggles>;
  readonly settings: ChosenSettings | null;
}

export interface CodexToggles {
  readonly fast: boolean;
  /** For one message. */
  readonly goal: boolean;
  /** Without it, that of the session holds. */
  readonly collaborationMode?: CollaborationMode;
}

/** Of the model, effort and permissions, those that were chosen last. They hold where they were chosen. */
export interface ChosenSettings {
  /** See `settingsKey`. */
  readonly key: string;
  readonly settings: RemoteSettings;
}

export const noCanvas = "draft";

export const codexStore = createStore<CodexState>(() => ({ toggles: new Map(), settings: null }));

export const useCodexStore = <Selected>(selector: (state: CodexState) => Selected): Selected =>
  useStore(codexStore, selector);

export const resetCodexStore = (): void => codexStore.setState(codexStore.getInitialState(), true);
