import { type RefObject, useEffect, useEffectEvent } from "react";
import { flushSync } from "react-dom";
import { isCloseSwipe, isSwipeCancel } from "#ui/shared/gestures/swipe-gestures.ts";
import { prefersReducedMotion } from "#ui/shared/layout/layout-queries.ts";
import { elementAt, isTextSelected, liesIn } from "../../event-targets.ts";

const slideMs = 180;
const slideEasing = "cubic-bezier(0.2, 0.8, 0.2, 1)";
/** From here on a move to the right is kept from the browser, which would else take the touch for a scroll. */
const claimDistance = 12;

const ownGestureSelector = 'select, hr, [role="separator"], [role="slider"], video, audio, dialog';
const typedInputTypes = new Set(["text", "search", "url", "email", "password", "tel", "number"]);

/** A finger's swipe to the right slides the panel away and then closes it. */
export const useSwipeToClose = (panelRef: RefObject<HTMLElement | null>, onClose: () => void): void => {
  const close = useEffectEvent(onClose);
  useEffect(() => (panelRef.current ? subscribeToSwipes(panelRef.current, close) : undefined), [panelRef]);
};

const subscribeToSwipes = (panel: HTMLElement, close: () => void): (() => void) => {
  let start: Touch | null = null;
  let slide: Animation | null = null;
  let swallowsClick = false;

  const onTouchStart = ({ touches, target }: TouchEvent): void => {
    if (slide) return;
    swallowsClick = false;
    const isFree = touches.length === 1 && !isTextSelected() && !hasOwnGesture(target, panel);
    start = isFree ? touches.item(0) : null;
  };

  const onTouchMove = (event: TouchEvent): void => {
    const touch = event.touches.item(0);
    if (event.touches.length > 1 || touch?.identifier !== start?.identifier || isTextSelected()) start = null;
    if (!start || !touch) return;
    const [dx, dy] = [touch.clientX - start.clientX, touch.clientY - start.clientY];
    // A move that cannot be cancelled belongs to a scroll that has begun.
    if (isSwipeCancel(dx, dy) || !event.cancelable) start = null;
    else if (dx >= claimDistance && dx > 2 * Math.abs(dy)) {
      event.preventDefault();
      if (isCloseSwipe(dx, dy)) slideAndClose(dx);
    }
  };

  const slideAndClose = (offset: number): void => {
    start = null;
    swallowsClick = true;
    panel.toggleAttribute("data-sliding", true);
    slide = slideAway(panel, offset);
    slide.onfinish = () => {
      // The shell takes the panel from where it stands now; if it stays after all, it must not stay out there.
      flushSync(close);
      slide?.cancel();
      slide = null;
      panel.removeAttribute("data-sliding");
    };
  };

  const onClick = (event: MouseEvent): void => {
    if (!swallowsClick) return;
    swallowsClick = false;
    event.preventDefault();
    event.stopPropagation();
  };

  const listening = new AbortController();
  const { signal } = listening;
  panel.addEventListener("touchstart", onTouchStart, { signal, passive: true });
  panel.addEventListener("touchmove", onTouchMove, { signal, passive: false });
  panel.addEventListener("click", onClick, { signal, capture: true });
  return () => {
    listening.abort();
    slide?.cancel();
  };
};

/** Whether a sideways move that begins here already means something: a slider, a selection, a wide table. */
const hasOwnGesture = (target: EventTarget | null, panel: HTMLElement): boolean => {
  if (liesIn(target, ownGestureSelector)) return true;
  if (target instanceof HTMLInputElement && !typedInputTypes.has(target.type)) return true;
  const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
  if (isField && target.selectionStart !== target.selectionEnd) return true;
  let element = isField ? target.parentElement : elementAt(target);
  for (; element && element !== panel; element = element.parentElement) if (scrollsSideways(element)) return true;
  return false;
};

const scrollsSideways = (element: Element): boolean =>
  element.scrollWidth > element.clientWidth + 1 && ["auto", "scroll"].includes(getComputedStyle(element).overflowX);

/** A panel beside the canvas gives up its room as it goes; one that lies over it only leaves the window. */
const slideAway = (panel: HTMLElement, offset: number): Animation => {
  const { left, width } = panel.getBoundingClientRect();
  const keyframes =
    getComputedStyle(panel).position === "fixed"
      ? { translate: [`${offset}px`, `${window.innerWidth - left}px`] }
      : { translate: [`${offset}px`, "0px"], marginRight: ["0px", `${-width}px`] };
  const duration = prefersReducedMotion() ? 0 : slideMs;
  return panel.animate(keyframes, { duration, easing: slideEasing, fill: "forwards" });
};
