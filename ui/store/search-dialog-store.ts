/*
 * Holds whether the search dialog is open and which canvases it searches, apart from the main app
 * store.
 */
import { createStore } from "zustand";

export interface SearchDialogState {
  readonly open: boolean;
  /** The canvases to search; null for all. */
  readonly scope: readonly string[] | null;
}

const closed: SearchDialogState = { open: false, scope: null };
const store = createStore(() => closed);

export const searchDialogStore = {
  ...store,
  show: (canvasId?: string): void => store.setState({ open: true, scope: canvasId ? [canvasId] : null }),
  // Leaves the scope as it was; show sets a new one, and reset clears both.
  close: (): void => store.setState({ open: false }),
  setScope: (scope: SearchDialogState["scope"]): void => store.setState({ scope }),
  reset: (): void => store.setState(closed),
};
