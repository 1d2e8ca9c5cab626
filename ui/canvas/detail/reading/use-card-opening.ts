/*
 * Keeps the opening that the panel shows in a small store of its own, derived from the app store's
 * selection through nextOpening. Each change of the app store runs an update that also tells
 * whether the selection moved from outside, which a selection in place does not. A sent card takes
 * the other way round: its opening is set first and the selection follows.
 */
import { useEffect, useLayoutEffect, useState } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { appStore, useAppStore } from "#ui/store/app-store.ts";
import { selectNode } from "#ui/store/canvases/open-canvas.ts";
import { shouldFollowSentNode } from "#ui/store/card-choice.ts";
import { rememberOpenCard } from "#ui/store/cards/going-on.ts";
import type { SendResult } from "#ui/store/sending/send-types.ts";
import { type CardOpening, nextOpening, noOpening } from "./card-opening.ts";

export interface SentCardRequest {
  /** A card just sent from the composer, to which the panel may move. */
  readonly followSentNode?: SendResult | null;
  readonly onFollowSentNodeHandled?: (nodeId: string) => void;
}

/** Which card the panel shows, and a way to select another on the canvas without the panel moving to it. */
export const useCardOpening = ({
  followSentNode: sentNode,
  onFollowSentNodeHandled,
}: SentCardRequest): { readonly opening: CardOpening; readonly selectInPlace: (nodeId: string) => void } => {
  const [{ openings, subscribeToSelection, selectInPlace, openSent }] = useState(createOpenings);
  const opening = useStore(openings);
  useLayoutEffect(subscribeToSelection, [subscribeToSelection]);

  const { nodeId } = opening;
  useEffect(() => {
    if (nodeId !== null) rememberOpenCard(nodeId);
  }, [nodeId]);

  const hasSentCard = useAppStore(({ nodes }) => Boolean(sentNode && nodes.has(sentNode.nodeId)));
  useLayoutEffect(() => {
    if (!sentNode) return;
    const { currentCanvasId, selectedNodeId } = appStore.getState();
    const follows = shouldFollowSentNode({ sentNode, currentCanvasId, currentSelectedNodeId: selectedNodeId });
    // The sent card is not in the store yet. The request stays unhandled, and the effect runs
    // again when hasSentCard turns true.
    if (follows && !hasSentCard) return;
    if (follows) openSent(sentNode.nodeId);
    onFollowSentNodeHandled?.(sentNode.nodeId);
  }, [sentNode, hasSentCard, openSent, onFollowSentNodeHandled]);

  return { opening, selectInPlace };
};

const createOpenings = () => {
  const openings = createStore<CardOpening>(() => nextOpening(noOpening, appStore.getState(), true));
  let seenSelection = appStore.getState().selectedNodeId;
  let isSelectingInPlace = false;

  const update = (): void => {
    const state = appStore.getState();
    const fromOutside = state.selectedNodeId !== seenSelection && !isSelectingInPlace;
    // Noted on every update, in place or not, so one move of the selection counts as coming from
    // outside at most once.
    seenSelection = state.selectedNodeId;
    openings.setState((opening) => nextOpening(opening, state, fromOutside), true);
  };

  return {
    openings,
    subscribeToSelection: (): Unsubscribe => {
      // Catches up with what changed between creating the store and subscribing.
      update();
      return appStore.subscribe(update);
    },
    selectInPlace: (nodeId: string): void => {
      if (nodeId === appStore.getState().selectedNodeId) return;
      // The flag covers only what selectNode changes before it returns, while update runs as a
      // listener. The early return above leaves the flag alone when the selection would not move.
      isSelectingInPlace = true;
      selectNode(nodeId);
      isSelectingInPlace = false;
    },
    openSent: (nodeId: string): void => {
      openings.setState({ nodeId, visit: { arrival: "sent" } });
      selectNode(nodeId);
    },
  };
};
