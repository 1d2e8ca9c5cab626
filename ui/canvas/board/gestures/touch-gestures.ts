import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { liesIn } from "#ui/shared/event-targets.ts";
import { swallowGhostClick } from "#ui/shared/gestures/ghost-click.ts";
import type { Board } from "../board.ts";
import { cardAround, liesOnCanvas, pointedCard, takeOver } from "./board-targets.ts";
import { CardPress } from "./card-press.ts";
import { Pinch } from "./pinch.ts";

/** Hands each finger on the board to its gesture, until the returned function is called. */
export const subscribeToTouches = (
  element: HTMLElement,
  board: Board,
  openCard: (nodeId: string) => void,
): Unsubscribe => {
  const pinch = new Pinch(element, board.camera);
  /** Of the first finger or the pen, for as long as it is alone on the board. Null beside the cards and on their controls. */
  let press: CardPress | null = null;

  const down = (event: PointerEvent): void => {
    if (event.pointerType === "mouse" || event.button !== 0 || liesIn(event.target, ".canvas-minimap")) return;
    if (liesOnCanvas(event.target)) board.camera.stop();
    // Some browsers call a touch off when its element leaves the page.
    board.keep(event.pointerId, cardAround(event.target));
    if (event.pointerType === "touch") pinch.down(event);
    if (pinch.isActive) {
      press?.end();
      press = null;
    } else if (event.isPrimary) {
      press ??= pressCard(event);
    }
  };

  const pressCard = (event: PointerEvent): CardPress | null => {
    const nodeId = pointedCard(board, event);
    if (nodeId === null) return null;
    takeOver(event);
    element.setPointerCapture(event.pointerId);
    return new CardPress(board, nodeId, event);
  };

  const move = (event: PointerEvent): void => {
    pinch.move(event);
    if (press?.pointerId !== event.pointerId) return;
    takeOver(event);
    press.move(event);
  };

  const up = (event: PointerEvent): void => {
    pinch.up(event);
    board.keep(event.pointerId, null);
    if (press?.pointerId !== event.pointerId) return;
    const ended = press;
    press = null;
    takeOver(event);
    swallowGhostClick();
    if (event.type === "pointercancel") ended.cancel();
    else {
      ended.end();
      if (ended.mode === "pending") openCard(ended.nodeId);
    }
  };

  /** The canvas component listens to touches, and would move the view as well. */
  const hideFromComponent = (event: TouchEvent): void => {
    if (!pinch.isActive && !press) return;
    event.stopPropagation();
    // Else the browser follows a flick with an unseen glide of its own, and spends the next tap on stopping that.
    if (event.type === "touchmove" && event.cancelable) event.preventDefault();
  };

  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  element.addEventListener("pointerdown", down, options);
  element.addEventListener("pointermove", move, options);
  element.addEventListener("pointerup", up, options);
  element.addEventListener("pointercancel", up, options);
  element.addEventListener("touchstart", hideFromComponent, { ...options, passive: true });
  element.addEventListener("touchmove", hideFromComponent, { ...options, passive: false });
  // What the phone does on a long press would end the drag.
  element.addEventListener("contextmenu", (event) => press && event.preventDefault(), options);
  return () => {
    listening.abort();
    press?.cancel();
  };
};
