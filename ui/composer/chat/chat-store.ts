import { createStore, useStore } from "zustand";
import type { ModelRef } from "#engine/store/records/settings.ts";

/** The choices made here for the next message. They outlast the view, which comes and goes with the panel. */
export interface ChatState {
  readonly model: ModelRef | null;
  /** Holds while no canvas is open. */
  readonly webSearch: boolean | null;
  /** Answers may have pictures. Holds while no canvas is open. */
  readonly responseMedia: boolean;
  /** The guide for newcomers runs. It has chosen the model, and leaves out what is for the advanced. */
  readonly guided: boolean;
}

export const chatStore = createStore<ChatState>(() => ({
  model: null,
  webSearch: null,
  responseMedia: false,
  guided: false,
}));

export const useChatStore = <Selected>(selector: (state: ChatState) => Selected): Selected =>
  useStore(chatStore, selector);

export const resetChatStore = (): void => chatStore.setState(chatStore.getInitialState(), true);
