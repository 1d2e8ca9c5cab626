import { isComposing } from "../dismiss/dismiss-stack.ts";

interface FocusTrap {
  readonly box: HTMLElement;
  /** Where the focus starts, and comes back to when it is taken out of the box. */
  readonly home: () => HTMLElement;
  /** Takes the Enter key from whatever has the focus. */
  readonly onEnter?: (() => void) | undefined;
}

let traps: readonly FocusTrap[] = [];

/** Keeps focus and Tab inside a box until the returned function is called. Of several boxes, the newest has them. */
export const trapFocus = (trap: FocusTrap): (() => void) => {
  const { box, home, onEnter } = trap;
  const goHome = (): void => home().focus({ preventScroll: true });

  const onKeyDown = (event: KeyboardEvent): void => {
    if (traps.at(-1) !== trap) return;
    const action = actionOf(event);
    if (!action) return;
    event.stopImmediatePropagation();
    if (isComposing(event)) return;
    event.preventDefault();
    action();
  };

  const actionOf = ({ key, shiftKey }: KeyboardEvent): (() => void) | undefined => {
    if (key === "Enter") return onEnter;
    const stop = key === "Tab" ? tabStopAround(box, shiftKey) : undefined;
    return stop && (() => stop.focus());
  };

  const onFocusIn = ({ target }: FocusEvent): void => {
    if (traps.at(-1) === trap && target instanceof Node && !liesInOrOver(target, box)) goHome();
  };

  traps = [...traps, trap];
  goHome();
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  window.addEventListener("keydown", onKeyDown, options);
  document.addEventListener("focusin", onFocusIn, options);
  return () => {
    listening.abort();
    traps = traps.filter((other) => other !== trap);
  };
};

/** What opened over the box, such as a menu, was put into the page after it. */
const liesInOrOver = (target: Node, box: HTMLElement): boolean =>
  box.contains(target) || (box.compareDocumentPosition(target) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;

const focusable = "button, input, select, textarea, a[href], summary, [tabindex]";

/** Where Tab must lead because it would leave the box; nothing while it stays inside by itself. */
const tabStopAround = (box: HTMLElement, backwards: boolean): HTMLElement | undefined => {
  const focused = document.activeElement ?? document.body;
  if (!box.contains(focused) && liesInOrOver(focused, box)) return undefined;
  const stops = [...box.querySelectorAll<HTMLElement>(focusable)].filter(canTakeTab);
  if (backwards) stops.reverse();
  return stops.slice(0, -1).some((stop) => stop === focused) ? undefined : (stops[0] ?? box);
};

const canTakeTab = (element: HTMLElement): boolean =>
  !element.matches('[tabindex="-1"]') && !element.closest("[hidden], [disabled], details:not([open]) > :not(summary)");
