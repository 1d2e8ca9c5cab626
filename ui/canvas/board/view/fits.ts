import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { appStore } from "#ui/store/app-store.ts";
import type { Board, BoardState } from "../board.ts";
import { type BoardNodes, boundsOf } from "../cards/board-nodes.ts";
import { fittedTo, panBy, type Rect, rectsOverlap, shownArea, type Viewport } from "../view-geometry.ts";
import { guideAnimationOptions, isGuideFraming, isGuideOpen } from "./guide-stage.ts";
import { margins, revealCard } from "./reveal.ts";

const paddingAroundAll = 0.15;
const paddingAroundOne = 0.2;

/** In the middle, unless the uppermost card would lie under the status panel there and has room to make way for it. */
export const viewOfAllCards = ({ nodes, size }: BoardState): Viewport | null => {
  const bounds = boundsOf(nodes);
  if (!bounds || !size) return null;
  const viewport = fittedTo(bounds, size, paddingAroundAll);
  const spareAbove = (size.height - bounds.height * viewport.zoom) / 2;
  const missing = margins.top - spareAbove;
  return missing > 0 && missing < spareAbove ? panBy(viewport, 0, missing) : viewport;
};

const viewOfCard = ({ nodes, size }: BoardState, nodeId: string): Viewport | null => {
  const node = nodes.get(nodeId);
  return node && size ? fittedTo(node.rect, size, paddingAroundOne) : null;
};

const showCard = ({ store, camera }: Board, nodeId: string): void => {
  const viewport = viewOfCard(store.getState(), nodeId);
  if (!viewport) return;
  if (isGuideOpen()) camera.easeTo(viewport, guideAnimationOptions.durationMs, guideAnimationOptions.ease);
  else camera.jumpTo(viewport);
};

const anyCardVisible = (nodes: BoardNodes, area: Rect): boolean =>
  [...nodes.values()].some(({ rect }) => rectsOverlap(rect, area));

/** Gives a canvas that is seen for the first time its view: all cards, as soon as they are measured. */
export const fitOnFirstShow = (board: Board): Unsubscribe =>
  inFrameWhen(
    board,
    (state) => !state.viewport && isLaidOut(state),
    (state) => {
      const viewport = viewOfAllCards(state);
      if (viewport) board.camera.jumpTo(viewport);
    },
  );

/** Looks once for each size of the board whether any card is left to see, as after turning the phone. */
export const keepCardsInSight = (board: Board): Unsubscribe => {
  let checkedSize: BoardState["size"] = null;
  return inFrameWhen(
    board,
    (state) => state.viewport !== null && state.size !== checkedSize && isLaidOut(state),
    (state) => {
      const { nodes, viewport, size } = state;
      if (isGuideFraming()) return;
      checkedSize = size;
      if (!viewport || !size || anyCardVisible(nodes, shownArea(viewport, size))) return;
      const all = [...nodes.values()];
      const node = all.find(({ data }) => data.isSelected) ?? all.at(-1);
      const target = node && viewOfCard(state, node.id);
      if (target) board.camera.jumpTo(target);
    },
  );
};

/**
 * Brings into view the card that the store asks for. The request waits until that card is on the board, and lapses while
 * the guide frames cards.
 */
export const serveFocusRequests = (board: Board): Unsubscribe =>
  inFrameWhen(
    board,
    (state) => state.requestedId !== null && state.nodes.has(state.requestedId) && !!state.viewport && isLaidOut(state),
    ({ requestedId }) => {
      const show = appStore.getState().canvasFocusRequest?.gently ? revealCard : showCard;
      if (requestedId !== null && !isGuideFraming()) show(board, requestedId);
      appStore.setState({ canvasFocusRequest: null });
    },
  );

const isLaidOut = ({ nodes, mounted, size }: BoardState): boolean =>
  size !== null && nodes.size > 0 && mounted.every(({ measured }) => measured);

/** Acts in the next frame, if it is still due then: by that time the cards have made room for each other. */
const inFrameWhen = (
  { store }: Board,
  isDue: (state: BoardState) => boolean,
  act: (state: BoardState) => void,
): Unsubscribe => {
  let frame: number | null = null;
  const check = (): void => {
    if (frame !== null || !isDue(store.getState())) return;
    frame = requestAnimationFrame(() => {
      frame = null;
      if (isDue(store.getState())) act(store.getState());
    });
  };
  const unsubscribe = store.subscribe(check);
  check();
  return () => {
    unsubscribe();
    if (frame !== null) cancelAnimationFrame(frame);
  };
};
