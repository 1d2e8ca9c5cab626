import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from "react";
import { pageStorage } from "#engine/shared/page-storage.ts";
import { isTextSelected } from "#ui/shared/event-targets.ts";
import type { AppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import type { ShownCard } from "./card-opening.ts";
import { detailNodeSelector, mostVisibleDetailCard } from "./most-visible-card.ts";
import { type CardProgress, type PlaceInView, ReadingPosition, type ReadingView } from "./reading-position.ts";
import { ScrollMemory } from "./scroll-memory.ts";
import { withoutBounce } from "./scroll-metrics.ts";
import { afterScrollRest } from "./scroll-rest.ts";
import { type ReaderActions, trackDetailUserScroll } from "./track-user-scroll.ts";

export interface ReadingActions extends ReaderActions {
  selectInPlace(cardId: string): void;
}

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

  useLayoutEffect(() => {
    const scroller = scrollerRef.current;
    if (!scroller) return undefined;
    const { cardId: id, arrival } = shown;
    const position = new ReadingPosition(
      { id, arrival, progress: progressOf(appStore.getState(), id) },
      { view: viewOf(scroller, selectInPlace), memory, afterRest: afterScrollRest },
    );
    positionRef.current = position;

    const sizes = new ResizeObserver(() => position.resized());
    for (const element of [scroller, ...scroller.children]) sizes.observe(element);
    const stopTracking = trackDetailUserScroll(scroller, position, { markRead, changeFontSize });
    const unsubscribe = appStore.subscribe((state) => position.progressed(progressOf(state, id)));
    return () => {
      sizes.disconnect();
      stopTracking();
      unsubscribe();
      position.left();
    };
  }, [shown, scrollerRef]);

  return positionRef;
};

const viewOf = (scroller: HTMLElement, selectInPlace: (cardId: string) => void): ReadingView => ({
  measure: () => withoutBounce(scroller),
  scrollTo: (offset) => {
    scroller.scrollTop = offset;
  },
  cardOffset: () => {
    const blocks = scroller.querySelectorAll(detailNodeSelector);
    const block = blocks.length > 0 ? blocks.item(blocks.length - 1) : scroller;
    const airAbove = Number.parseFloat(getComputedStyle(scroller).paddingTop);
    return scroller.scrollTop + block.getBoundingClientRect().top - scroller.getBoundingClientRect().top - airAbove;
  },
  selectVisibleCard: () => {
    const cardId = isTextSelected() ? null : mostVisibleDetailCard(scroller);
    if (cardId !== null) selectInPlace(cardId);
  },
});

export const placeInView = (block: HTMLElement, scroller: HTMLElement): PlaceInView => {
  const [own, view] = [block.getBoundingClientRect(), scroller.getBoundingClientRect()];
  if (own.top <= view.top) return "above";
  return own.bottom <= view.bottom ? "inside" : "beyond";
};

const progressOf = ({ nodes, mediaSearchStatusByNodeId }: AppState, cardId: string): CardProgress => ({
  isStreaming: nodes.get(cardId)?.status === "streaming",
  isSearchingMedia: mediaSearchStatusByNodeId.get(cardId)?.status === "searching",
});
