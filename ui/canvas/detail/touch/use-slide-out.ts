import { type RefObject, useEffect, useRef } from "react";
import { flushSync } from "react-dom";
import { elementAt, isTextSelected, liesIn } from "#ui/shared/event-targets.ts";
import { useSwipeToClose } from "#ui/shared/gestures/use-swipe-to-close.ts";
import { prefersReducedMotion } from "#ui/shared/layout/layout-queries.ts";

const slideMs = 180;
const slideEasing = "cubic-bezier(0.2, 0.8, 0.2, 1)";

const ownGestureSelector = 'select, hr, [role="separator"], [role="slider"], video, audio, dialog';
const typedInputTypes = new Set(["text", "search", "url", "email", "password", "tel", "number"]);

/** A finger's swipe to the right slides the panel out and then closes it. */
export const useSlideOut = (panelRef: RefObject<HTMLElement | null>, onClose: () => void): void => {
  const slide = useRef<Animation | null>(null);
  useEffect(() => () => slide.current?.cancel(), []);

  const slideAndClose = (panel: HTMLElement, offset: number): void => {
    panel.toggleAttribute("data-sliding", true);
    const animation = slideOut(panel, offset);
    slide.current = animation;
    animation.onfinish = () => {
      // The shell takes the panel from where it stands now; if it stays after all, it must not stay out there.
      flushSync(onClose);
      animation.cancel();
      slide.current = null;
      panel.removeAttribute("data-sliding");
    };
  };

  useSwipeToClose(panelRef, {
    toward: "right",
    hasOwnGesture: (target) => slide.current !== null || isTextSelected() || hasOwnGesture(target, panelRef.current),
    onSwipe: (distance) => panelRef.current && slideAndClose(panelRef.current, distance),
  });
};

/** Whether a sideways move that begins here already means something: a slider, a selection, a wide table. */
const hasOwnGesture = (target: EventTarget | null, panel: HTMLElement | null): boolean => {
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
const slideOut = (panel: HTMLElement, offset: number): Animation => {
  const { left, width } = panel.getBoundingClientRect();
  const keyframes =
    getComputedStyle(panel).position === "fixed"
      ? { translate: [`${offset}px`, `${window.innerWidth - left}px`] }
      : { translate: [`${offset}px`, "0px"], marginRight: ["0px", `${-width}px`] };
  const duration = prefersReducedMotion() ? 0 : slideMs;
  return panel.animate(keyframes, { duration, easing: slideEasing, fill: "forwards" });
};
