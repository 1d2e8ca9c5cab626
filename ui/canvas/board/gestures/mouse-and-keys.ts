import type { Board } from "../board.ts";
import { centredOn, centreOf, rectContains, shownArea } from "../view/view-geometry.ts";
import { cardAround, isGround, liesOnCanvas, pointedCard } from "./board-targets.ts";
import { canvasWheelHandler } from "./wheel-handler.ts";

/** What the board adds to the canvas component for mouse and keys, until the answered function is called. */
export const listenToMouseAndKeys = (
  element: HTMLElement,
  board: Board,
  openCard: (nodeId: string) => void,
  takesWheel: boolean,
): (() => void) => {
  const stopView = (): void => board.camera.stop();

  /** A tile under the mouse becomes its card, which can be clicked and dragged. */
  const hover = (event: PointerEvent): void => {
    if (event.pointerType !== "mouse" || event.buttons !== 0) return;
    board.keep("mouse", isGround(event.target) ? pointedCard(board, event) : cardAround(event.target));
  };

  const focus = ({ target }: FocusEvent): void => {
    const nodeId = cardAround(target);
    board.keep("focus", nodeId);
    if (nodeId !== null && isCardItself(target) && target.matches(":focus-visible")) bringIntoView(board, nodeId);
  };

  const openByKey = (event: KeyboardEvent): void => {
    const nodeId = isCardItself(event.target) ? cardAround(event.target) : null;
    if (nodeId === null || (event.key !== "Enter" && event.key !== " ")) return;
    event.preventDefault();
    openCard(nodeId);
  };

  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  const wheel = takesWheel ? canvasWheelHandler(element, board.camera) : stopView;
  element.addEventListener("wheel", wheel, { ...options, passive: !takesWheel });
  element.addEventListener("mousedown", (event) => liesOnCanvas(event.target) && stopView(), options);
  element.addEventListener("pointermove", hover, options);
  element.addEventListener("focusin", focus, options);
  element.addEventListener("keydown", openByKey, options);
  return () => listening.abort();
};

const isCardItself = (target: EventTarget | null): target is Element =>
  target instanceof Element && target.matches(".react-flow__node");

const bringIntoView = ({ store, camera }: Board, nodeId: string): void => {
  const { nodes, viewport, size } = store.getState();
  const rect = nodes.get(nodeId)?.rect;
  if (!rect || !viewport || !size || rectContains(shownArea(viewport, size), rect)) return;
  camera.easeTo(centredOn(centreOf(rect), size, viewport.zoom));
};
