/*
 * Works out which cards are still being answered, and on which canvases, from the app store and
 * the engine's end events. One subscription feeds both into a tracker: store changes are
 * reconciled, ends are marked, and after either the tracker's list is compared with the one
 * published last. Only a list with other content reaches the React state. Each mounted hook has a
 * subscription and a tracker of its own.
 */
import { useLayoutEffect, useMemo, useState } from "react";
import { overlayRemoteTurns } from "#engine/remote/devices/remote-turns.ts";
import { isSameData } from "#engine/shared/plain-data.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { GeneratingCanvasTracker, type GeneratingCard } from "./generating-cards.ts";

/** The cards of all canvases whose answer is still coming, newest first. The list holds while their texts grow. */
export const useGeneratingCards = (): readonly GeneratingCard[] => {
  const [cards, setCards] = useState<readonly GeneratingCard[]>([]);
  // A layout effect, so that the list found on subscribing is in place before the first paint.
  useLayoutEffect(() => subscribeToGeneratingCards(setCards), []);
  return cards;
};

export const useGeneratingCanvasIds = (): ReadonlySet<string> => {
  const cards = useGeneratingCards();
  return useMemo(() => new Set(cards.map(({ canvasId }) => canvasId)), [cards]);
};

const subscribeToGeneratingCards = (onChange: (cards: readonly GeneratingCard[]) => void): Unsubscribe => {
  let tracker = new GeneratingCanvasTracker();
  let published: readonly GeneratingCard[] = [];

  const publish = (): void => {
    const cards = tracker.nodes(appStore.getState().canvases);
    if (isSameData(cards, published)) return;
    published = cards;
    onChange(cards);
  };
  const apply = (state: AppState, previous?: AppState): void => {
    if (previous && !concernsTracker(state, previous)) return;
    const { canvases, completionSummaries, remoteActivitySummaries, currentCanvasId } = state;
    if (canvases.length === 0) tracker = new GeneratingCanvasTracker();
    // Summaries that have not changed are not handed over again: the tracker then gets undefined
    // and the cards of the open canvas. On the first call there is no previous state, so they
    // count as new.
    const hasOldSummaries =
      completionSummaries === previous?.completionSummaries &&
      remoteActivitySummaries === previous.remoteActivitySummaries;
    const summaries = hasOldSummaries ? undefined : overlayRemoteTurns(completionSummaries, remoteActivitySummaries);
    tracker.reconcile(summaries?.values(), openCanvasCards(state), currentCanvasId);
    publish();
  };
  const finish = ({ nodeId }: { readonly nodeId: string }): void => {
    tracker.finish(nodeId);
    publish();
  };

  // Taken in by hand once, because the subscription tells only of later changes.
  apply(appStore.getState());
  const stops = [appStore.subscribe(apply), api.events.onNodeDone(finish), api.events.onNodeError(finish)];
  return () => {
    for (const stop of stops) stop();
  };
};

/**
 * Compared by identity, so a change must put a new object into the store; a map that is altered in
 * place goes unnoticed here.
 */
const trackedKeys = [
  "nodes",
  "currentCanvasId",
  "completionSummaries",
  "remoteActivitySummaries",
  "canvases",
] as const satisfies readonly (keyof AppState)[];

const concernsTracker = (state: AppState, previous: AppState): boolean =>
  trackedKeys.some((key) => state[key] !== previous[key]);

/** Its cards, and the turns on computers that are not among them yet. */
const openCanvasCards = ({ nodes, remoteActivitySummaries, currentCanvasId }: AppState) => {
  const turns = [...remoteActivitySummaries].filter(([, { canvasId }]) => canvasId === currentCanvasId);
  return turns.length > 0 ? overlayRemoteTurns(nodes, new Map(turns)) : nodes;
};
