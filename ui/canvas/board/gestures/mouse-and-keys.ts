import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { returnFocus } from "#ui/shared/layout/move-focus.ts";
import type { Board, BoardState } from "../board.ts";
import { neighboursOf } from "../cards/cards-in-sight.ts";
import { revealCard } from "../view/reveal.ts";
import { cardAround, isGround, liesOnCanvas, pointedCard } from "./board-targets.ts";
import { canvasWheelHandler } from "./wheel-handler.ts";

/** What the board adds to the canvas component for mouse and keys, until the returned function is called. */
export const subscribeToMouseAndKeys = (
  element: HTMLElement,
  board: Board,
  openCard: (nodeId: string) => void,
  takesWheel: boolean,
): Unsubscribe => {
  const stopView = (): void => board.camera.stop();

  /** A tile under the mouse becomes its card, which can be clicked and dragged. */
  const hover = (event: PointerEvent): void => {
    if (event.pointerType !== "mouse" || event.buttons !== 0) return;
    board.keep("mouse", isGround(event.target) ? pointedCard(board, event) : cardAround(event.target));
  };

  const followTab = ({ key, altKey, target }: KeyboardEvent): void => {
    const nodeId = key === "Tab" && !altKey ? cardAround(target) : null;
    if (nodeId !== null) revealCard(board, nodeId);
  };

  const followFocus = ({ target }: FocusEvent): void => {
    const nodeId = cardAround(target);
    board.keep("focus", nodeId);
    board.keysMovedTo(target instanceof Element && target.matches(":focus-visible") ? nodeId : null);
  };

  /** Who deletes a card by keys goes on at its parent, else at its neighbour, else where the canvas was. */
  const followDeletion = ({ nodes }: BoardState, before: BoardState): void => {
    const { keyedId } = board;
    if (nodes === before.nodes || keyedId === null || nodes.has(keyedId)) return;
    const parentId = before.edges.find(({ target }) => target === keyedId)?.source;
    const nextId = [parentId, ...neighboursOf(before.nodes, keyedId)].find((id) => id !== undefined && nodes.has(id));
    board.keysMovedTo(nextId ?? null);
    if (nextId !== undefined) revealCard(board, nextId);
    requestAnimationFrame(() => {
      const card = element.querySelector(`.react-flow__node[data-id="${CSS.escape(nextId ?? "")}"]`);
      if (document.activeElement === document.body) returnFocus(card);
    });
  };

  const openByKey = (event: KeyboardEvent): void => {
    const nodeId = isCardItself(event.target) ? cardAround(event.target) : null;
    if (nodeId === null || (event.key !== "Enter" && event.key !== " ")) return;
    event.preventDefault();
    openCard(nodeId);
  };

  // A click may slide its card from under the mouse. The second of a double click neither halts that nor hits another.
  let hasClickedCard = false;
  const ignoreSecondClick = (event: MouseEvent): void => {
    if (event.detail < 2) hasClickedCard = pointedCard(board, event) !== null;
    else if (hasClickedCard) event.stopPropagation();
  };

  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  const wheel = takesWheel ? canvasWheelHandler(element, board.camera) : stopView;
  element.addEventListener("wheel", wheel, { ...options, passive: !takesWheel });
  element.addEventListener(
    "mousedown",
    (event) => event.detail < 2 && liesOnCanvas(event.target) && stopView(),
    options,
  );
  element.addEventListener("pointermove", hover, options);
  element.addEventListener("click", ignoreSecondClick, options);
  element.addEventListener("focusin", followFocus, options);
  element.addEventListener("keydown", openByKey, options);
  element.addEventListener("keyup", followTab, options);
  const stopFollowing = board.store.subscribe(followDeletion);
  return () => {
    listening.abort();
    stopFollowing();
  };
};

const isCardItself = (target: EventTarget | null): target is Element =>
  target instanceof Element && target.matches(".react-flow__node");
