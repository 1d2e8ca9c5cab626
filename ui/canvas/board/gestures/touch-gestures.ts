import { liesIn } from "../../event-targets.ts";
import type { Board } from "../board.ts";
import { cardAround, liesOnCanvas, pointedCard, takeOver } from "./board-targets.ts";
import { CardPress } from "./card-press.ts";
import { type FingerStep, flickVelocity } from "./flick.ts";
import { ghostClickMs, swallowGhostClick } from "./ghost-click.ts";
import { Pinch } from "./pinch.ts";

/** The first finger or the pen, for as long as it is alone on the board. */
interface Stroke {
  readonly pointerId: number;
  /** Null beside the cards and on their controls. */
  readonly press: CardPress | null;
  /** Without a press it is the canvas component that pans, unless a control forbids it. */
  readonly mayPan: boolean;
  /** It came down on a gliding canvas, and means to stop it. */
  readonly isCatch: boolean;
  readonly steps: FingerStep[];
}

/** Hands each finger on the board to its gesture, until the answered function is called. */
export const listenToFingers = (element: HTMLElement, board: Board, openCard: (nodeId: string) => void) => {
  const pinch = new Pinch(element, board.camera);
  let stroke: Stroke | null = null;
  let tapGuard = { nodeId: "", until: 0 };

  const down = (event: PointerEvent): void => {
    if (event.pointerType === "mouse" || event.button !== 0 || liesIn(event.target, ".canvas-minimap")) return;
    const isOnCanvas = liesOnCanvas(event.target);
    const isCatch = isOnCanvas && board.camera.isGliding;
    if (isOnCanvas) board.camera.stop();
    // Some browsers call a touch off when its element leaves the page.
    board.keep(event.pointerId, cardAround(event.target));
    if (event.pointerType === "touch") pinch.down(event);
    if (pinch.isActive) {
      stroke?.press?.end();
      stroke = null;
    } else if (event.isPrimary && !stroke?.press) {
      const press = pressCard(event);
      if (isCatch) press?.pan();
      const mayPan = isOnCanvas && !liesIn(event.target, ".nopan, .react-flow__resize-control");
      stroke = { pointerId: event.pointerId, press, mayPan, isCatch, steps: [] };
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
    if (stroke?.pointerId !== event.pointerId) return;
    stroke.steps.push({ x: event.clientX, y: event.clientY, time: event.timeStamp });
    if (stroke.press) takeOver(event);
    stroke.press?.move(event);
  };

  const up = (event: PointerEvent): void => {
    pinch.up(event);
    board.keep(event.pointerId, null);
    if (stroke?.pointerId !== event.pointerId) return;
    const ended = stroke;
    stroke = null;
    if (ended.press) {
      takeOver(event);
      tapGuard = { nodeId: ended.press.nodeId, until: event.timeStamp + ghostClickMs };
    }
    if (event.type === "pointercancel") ended.press?.cancel();
    else finish(ended, event.timeStamp);
  };

  const finish = ({ press, mayPan, isCatch, steps }: Stroke, liftedAt: number): void => {
    press?.end();
    if (press?.mode === "pending" || isCatch) swallowGhostClick(document);
    if (press?.mode === "pending") openCard(press.nodeId);
    const hasPanned = press ? press.mode === "pan" : mayPan;
    const velocity = hasPanned && flickVelocity(steps, liftedAt);
    if (velocity) board.camera.glide(velocity);
  };

  /** The canvas component listens to touches, and would move the view as well. */
  const hideFromComponent = (event: TouchEvent): void => {
    if (!pinch.isActive && !stroke?.press) return;
    event.stopPropagation();
    // Else the browser follows a flick with an unseen glide of its own, and spends the next tap on stopping that.
    if (event.type === "touchmove" && event.cancelable) event.preventDefault();
  };

  const ignoreLateClick = (event: MouseEvent): void => {
    if (event.timeStamp >= tapGuard.until || pointedCard(board, event) !== tapGuard.nodeId) return;
    tapGuard = { nodeId: "", until: 0 };
    event.stopPropagation();
  };

  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  element.addEventListener("pointerdown", down, options);
  element.addEventListener("pointermove", move, options);
  element.addEventListener("pointerup", up, options);
  element.addEventListener("pointercancel", up, options);
  element.addEventListener("touchstart", hideFromComponent, { ...options, passive: true });
  element.addEventListener("touchmove", hideFromComponent, { ...options, passive: false });
  element.addEventListener("click", ignoreLateClick, options);
  // The phone's own answer to a long press would end the drag.
  element.addEventListener("contextmenu", (event) => stroke?.press && event.preventDefault(), options);
  return (): void => {
    listening.abort();
    stroke?.press?.cancel();
  };
};
