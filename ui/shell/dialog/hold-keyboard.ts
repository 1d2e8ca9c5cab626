interface DialogKeys {
  readonly onEnter: () => void;
  readonly onEscape: () => void;
}

/**
 * Keeps focus and keys inside a box, until the answered function is called. The focus starts at `home` and comes back
 * there. The keys that the box answers reach nobody else.
 */
export const holdKeyboard = (box: HTMLElement, home: HTMLElement, { onEnter, onEscape }: DialogKeys): (() => void) => {
  const goHome = (): void => home.focus({ preventScroll: true });

  const actionOf = ({ key, shiftKey }: KeyboardEvent): (() => void) | undefined => {
    if (key === "Enter") return onEnter;
    if (key === "Escape") return onEscape;
    const stop = key === "Tab" ? tabStopAround(box, shiftKey) : undefined;
    return stop && (() => stop.focus());
  };

  const onKey = (event: KeyboardEvent): void => {
    // These keys are an input method's. Safari ends the composition first, and leaves only the key code to tell.
    if (event.isComposing || event.keyCode === 229) {
      if (event.key === "Enter") event.stopImmediatePropagation();
      return;
    }
    const action = actionOf(event);
    if (!action) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    action();
  };

  const onFocus = ({ target }: FocusEvent): void => {
    if (!(target instanceof Node && box.contains(target))) goHome();
  };

  const holding = new AbortController();
  goHome();
  window.addEventListener("keydown", onKey, { capture: true, signal: holding.signal });
  document.addEventListener("focusin", onFocus, { capture: true, signal: holding.signal });
  return () => holding.abort();
};

/** Where Tab must lead because it would leave the box; nothing while it stays inside by itself. */
const tabStopAround = (box: HTMLElement, backwards: boolean): HTMLElement | undefined => {
  const stops = [...box.querySelectorAll<HTMLElement>("button, input")];
  if (backwards) stops.reverse();
  return stops.slice(0, -1).some((stop) => stop === document.activeElement) ? undefined : stops[0];
};
