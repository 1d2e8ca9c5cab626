import { useEffect, useEffectEvent } from "react";
import { flushSync } from "react-dom";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { swallowGhostClick } from "#ui/shared/gestures/ghost-click.ts";
import { isCloseSwipe, isOpenSwipe, isSwipeCancel } from "#ui/shared/gestures/swipe-gestures.ts";
import { prefersReducedMotion } from "#ui/shared/layout/layout-queries.ts";

interface ListState {
  readonly open: boolean;
  readonly drawer: boolean;
}

interface Swipe extends ListState {
  readonly sidebar: HTMLElement;
  readonly pointerId: number;
  readonly x: number;
  readonly y: number;
}

const handles = ".edge-navigation, .mobile-menu-button, .canvas-sidebar-toggle";
const takesOwnDrags = '[role="separator"], input, textarea, select, [contenteditable]:not([contenteditable="false"])';

/** On tablets a swipe on the canvas list sends it away, and one on its tab or the window's edge fetches it. */
export const useSidebarSwipe = (
  enabled: boolean,
  open: boolean,
  drawer: boolean,
  setOpen: (open: boolean) => void,
): void => {
  const current = useEffectEvent((): ListState => ({ open, drawer }));
  const settle = useEffectEvent(setOpen);
  useEffect(() => (enabled ? subscribeToSidebarSwipes(current, settle) : undefined), [enabled]);
};

/** It listens on the window and first: the list's own swipe gives way to a move that is taken already. */
const subscribeToSidebarSwipes = (current: () => ListState, setOpen: (open: boolean) => void): Unsubscribe => {
  let swipe: Swipe | null = null;
  let swiped = false;
  /** Set while the list slides. */
  let endSlide: (() => void) | null = null;

  const forget = (): void => {
    swipe = null;
  };

  const onDown = (event: PointerEvent): void => {
    swiped = false;
    if (endSlide || event.pointerType !== "touch") return;
    swipe = event.isPrimary ? beginSwipe(event, current()) : null;
  };

  const onMove = (event: PointerEvent): void => {
    if (event.pointerId !== swipe?.pointerId) return;
    const { open, x, y } = swipe;
    const [along, across] = [open ? x - event.clientX : event.clientX - x, event.clientY - y];
    if (isSwipeCancel(along, across)) forget();
    else if ((open ? isCloseSwipe : isOpenSwipe)(along, across)) {
      event.preventDefault();
      swiped = true;
      endSlide = slideRestOfWay(swipe, along, () => {
        endSlide = null;
        flushSync(() => setOpen(!open));
      });
      forget();
    }
  };

  const onUp = (): void => {
    if (swiped) swallowGhostClick();
    forget();
  };

  const listening = new AbortController();
  const first = { capture: true, signal: listening.signal };
  window.addEventListener("pointerdown", onDown, first);
  window.addEventListener("pointermove", onMove, first);
  window.addEventListener("pointerup", onUp, first);
  window.addEventListener("pointercancel", forget, first);
  window.addEventListener("resize", forget, first);
  return () => {
    listening.abort();
    endSlide?.();
  };
};

const beginSwipe = ({ target, pointerId, clientX, clientY }: PointerEvent, list: ListState): Swipe | null => {
  const sidebar = document.querySelector<HTMLElement>(".sidebar-shell");
  if (!sidebar || !(target instanceof Element) || target.closest(takesOwnDrags)) return null;
  const begins = list.open ? sidebar.contains(target) : target.closest(handles) !== null;
  return begins ? { ...list, sidebar, pointerId, x: clientX, y: clientY } : null;
};

/** The list does not hang on the finger: from where the swipe was recognised it goes by itself. Returns how to end it. */
const slideRestOfWay = ({ sidebar, open, drawer }: Swipe, travelled: number, onArrived: () => void): (() => void) => {
  const width = sidebar.offsetWidth;
  const progress = Math.min(travelled, width);
  const offsets = open ? [-progress, -width] : [progress - width, 0];
  sidebar.style.transition = "none";
  const slide = sidebar.animate(
    offsets.map((offset) => ({
      visibility: "visible",
      ...(drawer ? { transform: `translateX(${offset}px)` } : { marginLeft: `${offset}px` }),
    })),
    { duration: prefersReducedMotion() ? 0 : 180, easing: "cubic-bezier(0.2, 0.8, 0.2, 1)", fill: "forwards" },
  );

  const end = (): void => {
    slide.onfinish = null;
    slide.cancel();
    // The new place must be laid out before transitions are back, or the list would travel there once more.
    sidebar.getBoundingClientRect();
    sidebar.style.removeProperty("transition");
  };
  slide.onfinish = () => {
    onArrived();
    end();
  };
  return end;
};
