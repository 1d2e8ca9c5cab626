import { createStore, useStore } from "zustand";
import { currentDraftKey } from "#ui/store/account/attachment-drafts.ts";
import { useAppStore } from "#ui/store/app-store.ts";

/**
 * What is written and not sent yet. It outlasts the views, which come and go with the panel, and it stands apart from the
 * app's store, so that a key press wakes none of the views that listen there. The files of a draft wait in the app's store.
 */
export interface DraftState {
  /** By `draftKey`. Only those with text. */
  readonly drafts: ReadonlyMap<string, string>;
  /** The keys of the drafts that are on their way. */
  readonly sendingKeys: ReadonlySet<string>;
  /** How many picks, pastes and downloads are still reading their files. */
  readonly preparing: number;
}

export const draftStore = createStore<DraftState>(() => ({ drafts: new Map(), sendingKeys: new Set(), preparing: 0 }));

export const useDraftStore = <Selected>(selector: (state: DraftState) => Selected): Selected =>
  useStore(draftStore, selector);

export const resetDraftStore = (): void => draftStore.setState(draftStore.getInitialState(), true);

/** Whether the draft that is shown is on its way. */
export const useIsSending = (): boolean => {
  const key = useAppStore(currentDraftKey);
  return useDraftStore(({ sendingKeys }) => sendingKeys.has(key));
};

/** Whether a send or the reading of files must end before more can be attached or sent. */
export const useIsBusy = (): boolean => {
  const isSending = useIsSending();
  return useDraftStore(({ preparing }) => preparing > 0) || isSending;
};
