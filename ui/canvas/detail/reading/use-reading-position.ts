/*
 * Ties a ReadingPosition to the panel's scroller and to the app store. One layout effect creates a
 * position for each visit, hands it a view through which it measures and scrolls, and feeds it
 * size changes, user input and card progress until cleanup. A second effect passes on a new id of
 * the card within the same visit. Other code reaches the current position through the returned
 * ref.
 */
import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from "react";
import { pageStorage } from "#engine/shared/page-storage.ts";
import { isTextSelected } from "#ui/shared/event-targets.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import type { ShownCard } from "./card-opening.ts";
import { cardIdAt, detailNodeSelector, mostVisibleDetailCard } from "./most-visible-card.ts";
import { type CardProgress, type PlaceInView, ReadingPosition, type ReadingView } from "./reading-position.ts";
import { ScrollMemory } from "./scroll-memory.ts";
import { withoutBounce } from "./scroll-metrics.ts";
import { afterScrollRest } from "./scroll-rest.ts";
import { anchorIn, offsetIn } from "./text-anchor.ts";
import { type ReaderActions, trackDetailUserScroll } from "./track-user-scroll.ts";

export interface ReadingActions extends ReaderActions {
  selectInPlace(nodeId: string): void;
}

/**
 * Shared by all positions, so it outlives a single opening and a remount of the panel.
 */
const memory = new ScrollMemory(pageStorage);

/**
 * Binds a reading position to the scroller for each opening of a card. Growing text reaches it as a change of size, after
 * the browser's own layout: no word that arrives renders the panel or forces a layout.
 */
export const useReadingPosition = (
  shown: ShownCard,
  scrollerRef: RefObject<HTMLElement | null>,
  actions: ReadingActions,
): RefObject<ReadingPosition | null> => {
  const positionRef = useRef<ReadingPosition>(null);
  const selectInPlace = useEffectEvent(actions.selectInPlace);
  const markRead = useEffectEvent(actions.markRead);
  const changeFontSize = useEffectEvent(actions.changeFontSize);

  const { nodeId, visit } = shown;
  // Read as an effect event, so that a new id alone does not rerun the effect below and end the
  // position. Only a new visit or scroller ref does.
  const shownCardId = useEffectEvent(() => nodeId);

  useLayoutEffect(() => {
    const scroller = scrollerRef.current;
    if (!scroller) return undefined;
    const id = shownCardId();
    const position = new ReadingPosition(
      { id, arrival: visit.arrival, progress: progressOf(appStore.getState(), id) },
      { view: viewOf(scroller, selectInPlace), memory, afterRest: afterScrollRest },
    );
    positionRef.current = position;

    const sizes = new ResizeObserver(() => position.resized());
    // The scroller's own box keeps its size while text grows inside it, so its children are
    // observed as well.
    for (const element of [scroller, ...scroller.children]) sizes.observe(element);
    const stopTracking = trackDetailUserScroll(scroller, position, { markRead, changeFontSize });
    const unsubscribe = appStore.subscribe(() => tellProgress(position));
    return () => {
      sizes.disconnect();
      stopTracking();
      unsubscribe();
      position.left();
    };
  }, [visit, scrollerRef]);

  useLayoutEffect(() => {
    // Runs after the effect above, so on a new visit the ref already holds the new position. The
    // id is passed on first because tellProgress looks the card up by the position's nodeId.
    positionRef.current?.renamed(nodeId);
    if (positionRef.current) tellProgress(positionRef.current);
  }, [nodeId]);

  return positionRef;
};

const viewOf = (scroller: HTMLElement, selectInPlace: (nodeId: string) => void): ReadingView => ({
  measure: () => withoutBounce(scroller),
  scrollTo: (offset) => {
    scroller.scrollTop = offset;
  },
  anchor: () => anchorIn(scroller, blockInView(scroller)),
  // Stores the offset both from the top of the content and from the card in view. At 900 with the
  // card starting at 700, the second is 200; if that card later starts at 1000, offsetOf gives
  // 1200. Without the card it falls back to 900.
  place: () => {
    const { scrollTop: offset } = withoutBounce(scroller);
    const block = blockInView(scroller);
    const nodeId = block && cardIdAt(block);
    return nodeId ? { offset, within: { nodeId, offset: offset - blockOffset(scroller, block) } } : { offset };
  },
  offsetOf: ({ offset, within }) => {
    const block = within && cardBlocks(scroller).find((one) => cardIdAt(one) === within.nodeId);
    return block ? blockOffset(scroller, block) + within.offset : offset;
  },
  selectVisibleCard: () => {
    // Nothing is selected on the canvas while the reader has text selected.
    const nodeId = isTextSelected() ? null : mostVisibleDetailCard(scroller);
    if (nodeId !== null) selectInPlace(nodeId);
  },
});

const cardBlocks = (scroller: HTMLElement): readonly Element[] => [...scroller.querySelectorAll(detailNodeSelector)];

/** The last one of which something is in sight. What has yet to be set above it does not move it. */
const blockInView = (scroller: HTMLElement): Element | undefined => {
  // Blocks are searched from the end for one that starts above the view's bottom edge. If none
  // does, the first block is taken, and without blocks the result is undefined.
  const { bottom } = scroller.getBoundingClientRect();
  const blocks = cardBlocks(scroller);
  return blocks.findLast((block) => block.getBoundingClientRect().top < bottom) ?? blocks[0];
};

/** With the air above it. */
const blockOffset = (scroller: HTMLElement, block: Element): number =>
  offsetIn(scroller, block) - Number.parseFloat(getComputedStyle(scroller).paddingTop);

export const placeInView = (block: HTMLElement, scroller: HTMLElement): PlaceInView => {
  const [own, view] = [block.getBoundingClientRect(), scroller.getBoundingClientRect()];
  // The top edge decides first. In a view from 100 to 700, a block from 100 to 300 is "above", one
  // from 200 to 700 "inside", and one from 200 to 900 or wholly below the view "beyond".
  if (own.top <= view.top) return "above";
  return own.bottom <= view.bottom ? "inside" : "beyond";
};

/** A card that is just getting its computer's id is missing for a moment. */
const tellProgress = (position: ReadingPosition): void => {
  const state = appStore.getState();
  // Without this check a missing card would be reported as neither streaming nor searching, just
  // like a finished one.
  if (state.nodes.has(position.nodeId)) position.progressed(progressOf(state, position.nodeId));
};

const progressOf = ({ nodes, mediaSearchStatusByNodeId }: AppState, nodeId: string): CardProgress => ({
  isStreaming: nodes.get(nodeId)?.status === "streaming",
  isSearchingMedia: mediaSearchStatusByNodeId.get(nodeId)?.status === "searching",
});
