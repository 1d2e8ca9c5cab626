import { createStore, useStore } from "zustand";
import type { ModelRef } from "#engine/store/records/settings.ts";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";

/**
 * What the composer keeps while it moves between the empty canvas and the detail panel, or is not shown at all. It
 * stands apart from the app's store, so that a key press wakes none of the views that listen there.
 */
export interface ComposerState {
  /** By `draftKey`. Only those with text. */
  readonly drafts: ReadonlyMap<string, string>;
  /** The keys of the drafts that are on their way. */
  readonly sendingKeys: ReadonlySet<string>;
  /** How many picks, pastes and downloads are still reading their files. */
  readonly preparing: number;
  readonly model: ModelRef | null;
  /** The last choice made here; it holds while no canvas is open. */
  readonly webSearch: boolean | null;
}

export const composerStore = createStore<ComposerState>(() => ({
  drafts: new Map(),
  sendingKeys: new Set(),
  preparing: 0,
  model: null,
  webSearch: null,
}));

export const useComposerStore = <Selected>(selector: (state: ComposerState) => Selected): Selected =>
  useStore(composerStore, selector);

/** Nothing of one account may be left for the next. */
export const resetComposerStore = (): void => composerStore.setState(composerStore.getInitialState(), true);

/** Whether the draft that is shown is on its way. */
export const useIsSending = (): boolean => {
  const key = useAppStore(currentDraftKey);
  return useComposerStore(({ sendingKeys }) => sendingKeys.has(key));
};

/** Whether a send or the reading of files must end before more can be attached or sent. */
export const useIsBusy = (): boolean => {
  const isSending = useIsSending();
  return useComposerStore(({ preparing }) => preparing > 0) || isSending;
};
