/*
 * Translates input events into calls on a ReadingPosition and into the reader's actions for
 * marking cards read and changing the font size. Wheel, touch and keys tell of directions and
 * moves, a press on the scroll bar of a grab, while a scroll event is passed on without its cause.
 * The listeners share one abort signal, so the returned function removes them together.
 */
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { isTextSelected, liesIn, textFieldSelector } from "#ui/shared/event-targets.ts";
import type { Direction, ReadingPosition } from "./reading-position.ts";

export interface ReaderActions {
  /** The reader scrolled with the pointer over this target. */
  markRead(target: EventTarget | null): void;
  changeFontSize(change: (size: number) => number): void;
}

const keyDirections: ReadonlyMap<string, Direction> = new Map([
  ["ArrowUp", "up"],
  ["PageUp", "up"],
  ["Home", "up"],
  ["ArrowDown", "down"],
  ["PageDown", "down"],
  ["End", "down"],
]);

/** A scroll bar that lies over the content has no width of its own. */
const minScrollBarWidth = 12;
const middleButton = 1;

/** Tells the reading position what the reader does in the scroller, until the returned function is called. */
export const trackDetailUserScroll = (
  scroller: HTMLElement,
  position: ReadingPosition,
  reader: ReaderActions,
): Unsubscribe => {
  const onWheel = (event: WheelEvent): void => {
    position.release();
    // Browsers zoom the page on ctrl and wheel. Here the font size changes instead: a turn
    // downwards has a positive deltaY and takes 14 to 13, one upwards takes it to 15.
    if (event.ctrlKey) event.preventDefault();
    if (event.deltaY === 0) return;
    if (event.ctrlKey) reader.changeFontSize((size) => size - Math.sign(event.deltaY));
    else {
      position.pushed(event.deltaY < 0 ? "up" : "down");
      reader.markRead(event.target);
    }
  };

  const onTouchStart = ({ touches: [touch] }: TouchEvent): void => {
    if (touch) position.touchStarted(touch.clientY);
  };

  const onTouchMove = ({ touches: [touch], target }: TouchEvent): void => {
    if (isTextSelected()) position.textSelected();
    else if (touch && position.touchMoved(touch.clientY)) reader.markRead(target);
  };

  const onPointerDown = (event: PointerEvent): void => {
    if (event.button === middleButton || isOnScrollBar(scroller, event.clientX)) position.grabbed();
  };

  const onKeyDown = (event: KeyboardEvent): void => {
    // Keys that compose or edit text, or choose in a select, do not scroll the view and must not
    // count as a push.
    if (event.isComposing || liesIn(event.target, `${textFieldSelector}, select`)) return;
    const direction = event.key === " " ? (event.shiftKey ? "up" : "down") : keyDirections.get(event.key);
    if (direction) position.pushed(direction);
  };

  const onComposerEntered = ({ target }: Event): void => {
    if (liesIn(target, ".composer-shell")) position.turnedAway();
  };

  const onSelectionChange = (): void => {
    if (isTextSelected() && scroller.contains(document.getSelection()?.anchorNode ?? null)) position.textSelected();
  };

  const listening = new AbortController();
  const options = { signal: listening.signal, passive: true };
  // Only a listener that is not passive may prevent the default, which onWheel does while ctrl is
  // held.
  scroller.addEventListener("wheel", onWheel, { ...options, passive: false });
  scroller.addEventListener("touchstart", onTouchStart, options);
  scroller.addEventListener("touchmove", onTouchMove, options);
  scroller.addEventListener("pointerdown", onPointerDown, options);
  scroller.addEventListener("keydown", onKeyDown, options);
  // Whatever a click folds or unfolds stays under the pointer.
  scroller.addEventListener("click", () => position.release(), { ...options, capture: true });
  scroller.addEventListener("scroll", () => position.scrolled(), options);
  document.addEventListener("pointerdown", onComposerEntered, { ...options, capture: true });
  document.addEventListener("focusin", onComposerEntered, options);
  document.addEventListener("selectionchange", onSelectionChange, options);
  return () => listening.abort();
};

const isOnScrollBar = (scroller: HTMLElement, x: number): boolean => {
  // With an overlay bar both widths are equal and the minimum of 12 applies: if the right edge is
  // at 800, a press from 788 on counts. Where nothing overflows, none does.
  const width = Math.max(minScrollBarWidth, scroller.offsetWidth - scroller.clientWidth);
  return scroller.scrollHeight > scroller.clientHeight && x >= scroller.getBoundingClientRect().right - width;
};
