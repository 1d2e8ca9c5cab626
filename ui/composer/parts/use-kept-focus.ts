import { type RefObject, useLayoutEffect } from "react";

/** Where somebody was in a card that has gone in this very moment. */
interface LeftPlace {
  readonly shell: Element | null;
  readonly goOn: (card: Element) => void;
}

let left: LeftPlace | null = null;

/**
 * Each mode brings a card of its own. Who was writing in the one before, or had pressed its switch, goes on in this one,
 * and a soft keyboard stays as it is.
 */
export const useKeptFocus = (card: RefObject<HTMLElement | null>): void =>
  useLayoutEffect(() => {
    const element = card.current;
    if (!element) return;
    const shell = element.parentElement;
    if (left?.shell === shell) left?.goOn(element);
    return () => {
      const { activeElement } = document;
      if (!activeElement || !element.contains(activeElement)) return;
      left = { shell, goOn: wayBackTo(activeElement) };
      queueMicrotask(() => {
        left = null;
      });
    };
  }, [card]);

const wayBackTo = (focused: Element): LeftPlace["goOn"] => {
  if (focused instanceof HTMLTextAreaElement) {
    const { selectionStart, selectionEnd, scrollTop } = focused;
    return (card) => {
      const field = card.querySelector("textarea");
      field?.focus({ preventScroll: true });
      field?.setSelectionRange(selectionStart, selectionEnd);
      field?.scrollTo({ top: scrollTop });
    };
  }
  const { textContent } = focused;
  return (card) => {
    const switches = card.querySelectorAll<HTMLElement>(".segmented button");
    [...switches].find((button) => button.textContent === textContent)?.focus({ preventScroll: true });
  };
};
