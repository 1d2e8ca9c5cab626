import { textFieldSelector } from "../event-targets.ts";

/**
 * Gives the focus to a whole panel. Unlike a blur, which also puts a soft keyboard away, this tells keys and screen readers
 * where they are. Only as long as it has the focus can it take one, so that touches find the page as it was.
 */
export const focusPanel = (panel: HTMLElement): void => {
  if (!panel.hasAttribute("tabindex")) {
    panel.tabIndex = -1;
    panel.addEventListener("blur", () => panel.removeAttribute("tabindex"), { once: true });
  }
  panel.focus({ preventScroll: true });
};

/** As a panel closes: whoever was in it goes on where they were before, but no soft keyboard comes up for that. */
export const leavePanel = (panel: HTMLElement, opener: Element | null): void => {
  // The button that closed it may have gone first.
  const isLeft = document.activeElement === document.body || panel.contains(document.activeElement);
  if (isLeft) returnFocus(opener?.matches(textFieldSelector) ? null : opener);
};

/** As `ref` of what goes once it is answered, such as a notice: whoever was in it goes on at the work itself. */
export const passFocusOn = (part: HTMLDivElement) => (): void => {
  if (part.contains(document.activeElement)) returnFocus(null);
};

/** Gives the focus back to what had it before, or to the work itself where that is gone, hidden or disabled. */
export const returnFocus = (opener: Element | null): void => {
  if (opener === document.body) return;
  if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
  const home = [...document.querySelectorAll<HTMLElement>("[data-focus-home]")].at(-1);
  if (document.activeElement !== opener && home) focusPanel(home);
};
