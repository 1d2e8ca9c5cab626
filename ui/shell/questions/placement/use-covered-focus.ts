import { type RefObject, useLayoutEffect } from "react";
import { liesIn, textFieldSelector } from "#ui/shared/event-targets.ts";
import { leavePanel } from "#ui/shared/layout/move-focus.ts";

/**
 * The next Enter must not press what the dialog has come to lie over, such as the button that stops the agent: the focus
 * moves into the dialog. Whoever is in it when it closes goes on where they were before.
 */
export const useCoveredFocus = (dialog: RefObject<HTMLElement | null>): void =>
  useLayoutEffect(() => {
    const box = dialog.current;
    if (!box) return undefined;
    let outside = document.activeElement;
    const onFocusIn = ({ relatedTarget }: FocusEvent): void => {
      if (relatedTarget instanceof Element && !box.contains(relatedTarget)) outside = relatedTarget;
    };
    box.addEventListener("focusin", onFocusIn);
    // Who is writing does not lose the keyboard.
    if (outside && !liesIn(outside, textFieldSelector) && isUnder(outside, box)) box.focus({ preventScroll: true });
    return () => {
      box.removeEventListener("focusin", onFocusIn);
      leavePanel(box, outside);
    };
  }, [dialog]);

const isUnder = (element: Element, box: Element): boolean => {
  const { left, top, width, height } = element.getBoundingClientRect();
  const { left: boxLeft, top: boxTop, right, bottom } = box.getBoundingClientRect();
  const [x, y] = [left + width / 2, top + height / 2];
  return element !== document.body && x > boxLeft && x < right && y > boxTop && y < bottom;
};
