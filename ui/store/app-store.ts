import { useCallback, useSyncExternalStore } from "react";
import { createStore, useStore } from "zustand";
import { pickText } from "#engine/language/language-store.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import {
  type AppDialogAnswer,
  type AppDialogRequest,
  type AppState,
  type Card,
  type ComputerChoice,
  initialAppState,
} from "./app-state.ts";

/** Holds data alone. Actions are plain functions in the files around it. */
export const appStore = createStore<AppState>(() => initialAppState);

/** Renders again when what the selector returns changes its identity. */
export const useAppStore = <Selected>(selector: (state: AppState) => Selected): Selected =>
  useStore(appStore, selector);

/** One card of the open canvas, with its texts as they grow. */
export const useCard = (nodeId: string | null): Card | undefined => useOfCard(nodeId, (card) => card);

/** What the function tells of the card, also as its text grows. It should come back itself while it says the same. */
export const useOfCard = <Value>(nodeId: string | null, select: (card: Card | undefined) => Value): Value => {
  const subscribe = useCallback((onChange: () => void) => subscribeToCard(nodeId, onChange), [nodeId]);
  return useSyncExternalStore(subscribe, () =>
    select(nodeId === null ? undefined : appStore.getState().nodes.get(nodeId)),
  );
};

const cardListeners = new Map<string | null, Set<() => void>>();

const subscribeToCard = (nodeId: string | null, onChange: () => void): Unsubscribe => {
  const listeners = cardListeners.get(nodeId) ?? new Set();
  cardListeners.set(nodeId, listeners.add(onChange));
  const unsubscribe = appStore.subscribe((state, previous) => state.nodes !== previous.nodes && onChange());
  return () => {
    unsubscribe();
    listeners.delete(onChange);
    if (listeners.size === 0) cardListeners.delete(nodeId);
  };
};

/** For a card of the open canvas whose text has grown: the one write that copies nothing. See `AppState.nodes`. */
export const growCard = (card: Card): void => {
  (appStore.getState().nodes as Map<string, Card>).set(card.id, card);
  for (const onChange of cardListeners.get(card.id) ?? []) onChange();
};

export const setSettingsOpen = (settingsOpen: boolean): void => appStore.setState({ settingsOpen });

export const setBanner = (banner: string | null): void => appStore.setState({ banner });

export const setClaudeComputer = (claudeComputer: ComputerChoice): void => appStore.setState({ claudeComputer });

export const setCodexComputer = (codexComputer: ComputerChoice): void => appStore.setState({ codexComputer });

export const requestDetailAtTop = (nodeId: string): void =>
  appStore.setState(({ detailTopRequest: last }) => ({
    detailTopRequest: { nodeId, requestId: (last?.requestId ?? 0) + 1 },
  }));

/** Without a label the confirming button says "OK". */
export const openConfirm = (title: string, confirmLabel = ""): Promise<boolean> =>
  new Promise((done) => ask({ kind: "confirm", title, confirmLabel, resolve: (answer) => done(answer === true) }));

/** Leaves, but asks first where text that was typed and not saved would be lost. */
export const leaveText = (isUnsaved: boolean, leave: () => void): void => {
  if (!isUnsaved) {
    leave();
    return;
  }
  const question = pickText("放弃尚未保存的内容？", "Discard what you have typed?");
  void openConfirm(question, pickText("放弃", "Discard")).then((confirmed) => confirmed && leave());
};

/** The text that was entered, or null when the question was turned down. */
export const openPrompt = (title: string, defaultValue = ""): Promise<string | null> =>
  new Promise((done) =>
    ask({ kind: "prompt", title, defaultValue, resolve: (answer) => done(typeof answer === "string" ? answer : null) }),
  );

/** There is room for one question: the one it replaces counts as turned down. */
const ask = (dialog: AppDialogRequest): void => {
  const replaced = appStore.getState().dialog;
  appStore.setState({ dialog });
  replaced?.resolve(null);
};

export const closeDialog = (answer: AppDialogAnswer): void => {
  const { dialog } = appStore.getState();
  if (!dialog) return;
  appStore.setState({ dialog: null });
  dialog.resolve(answer);
};
