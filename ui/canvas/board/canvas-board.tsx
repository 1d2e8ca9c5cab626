/*
 * Renders the open canvas by joining the React Flow component to a Board, whose store holds the
 * nodes, the mounted cards and the view. Reports from the component go through the handlers into
 * the board, and the board's store gives back the list of cards to put on the page. Layout effects
 * connect the board to the app's state and to the followers that move or remember the view; a
 * later effect attaches the gestures to the surrounding element. Board, handlers and gestures
 * share one stable function for opening a card.
 */
import {
  ReactFlow,
  type ReactFlowProps,
  ReactFlowProvider,
  useReactFlow,
  useViewportStore,
  ViewportPortal,
} from "@xyflow/react";
import { type CSSProperties, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { useStore } from "zustand";
import { useLanguage } from "#engine/language/use-language.ts";
import { isIos } from "#ui/shared/layout/layout-queries.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { selectNode } from "#ui/store/canvases/open-canvas.ts";
import { CardZoomContext, cardZoomAt, farTextSize } from "../card/card-zoom-context.ts";
import { TurnCard } from "../card/turn-card.tsx";
import { Board } from "./board.ts";
import { type BoardLayout, clearsSelection, useBoardLayout } from "./board-layout.ts";
import { type BoardNode, isLargeCanvas } from "./cards/board-nodes.ts";
import { BoardMinimap } from "./controls/board-minimap.tsx";
import { CardList } from "./controls/card-list.tsx";
import { StatusPanel } from "./controls/status-panel.tsx";
import { ZoomControls } from "./controls/zoom-controls.tsx";
import { CanvasDots } from "./drawing/canvas-dots.tsx";
import { IosEdgeOverlay } from "./drawing/ios-edge-overlay.tsx";
import { LinesAndTiles } from "./drawing/lines-and-tiles.tsx";
import { pointedCard, typedInCard } from "./gestures/board-targets.ts";
import { subscribeToMouseAndKeys } from "./gestures/mouse-and-keys.ts";
import { subscribeToTouches } from "./gestures/touch-gestures.ts";
import { serveGuideFocus } from "./guide/guide-focus.ts";
import { type OpenCardListeners, openCard } from "./open-card.ts";
import { fitOnFirstShow, keepCardsInSight, serveFocusRequests } from "./view/fits.ts";
import { markPans } from "./view/pan-mark.ts";
import { revealLostCards } from "./view/reveal.ts";
import { readStoredViewport, rememberViewport } from "./view/viewport-memory.ts";
import { maxZoom, minZoom, type Viewport } from "./view-geometry.ts";
import "./canvas-board.css";

type OpenCard = (nodeId: string) => void;

/**
 * Defined once outside the components, because React Flow expects the same object at every render.
 * The key must match the type "turn" that the board gives its nodes.
 */
const canvasNodeTypes = { turn: TurnCard };

/** The open canvas: its cards as a tree that can be panned, zoomed and rearranged. */
export const CanvasBoard = (listeners: OpenCardListeners) => {
  const canvasId = useAppStore((state) => state.currentCanvasId);
  if (canvasId === null) return null;
  // The key makes another canvas mount everything below anew. Without it the state initialisers
  // would not run again, and the board would go on serving the former canvas id.
  return (
    <ReactFlowProvider key={canvasId}>
      <BoardView canvasId={canvasId} {...listeners} />
    </ReactFlowProvider>
  );
};

const BoardView = ({ canvasId, ...listeners }: OpenCardListeners & { readonly canvasId: string }) => {
  const { t } = useLanguage();
  const layout = useBoardLayout();
  // Read once per mount, so what is remembered during later pans neither changes this value nor
  // restarts the effects that depend on it. Null leaves the view to the first fit.
  const [storedViewport] = useState(() => readStoredViewport(canvasId));
  const board = useBoard(canvasId, storedViewport, layout);
  const open = useOpenCard(canvasId, layout, listeners);
  const element = useGestures(board, layout, open);
  const handlers = useMemo(() => componentHandlers(board, layout, open), [board, layout, open]);
  // The board keeps this list's identity while the same nodes are mounted, so a step of a pan that
  // brings no card onto the page does not render this component.
  const mounted = useStore(board.store, (state) => state.mounted);
  // Selecting the yes or no instead of the map renders only when the count crosses the limit: 79
  // cards give false, 80 give true.
  const isLarge = useStore(board.store, ({ nodes }) => isLargeCanvas(nodes));
  // Null until there is a viewport: the data attribute is then left out and the cards are told
  // "near".
  const zoom = useStore(board.store, ({ viewport }) => viewport && cardZoomAt(viewport.zoom, isLarge));
  const far = useStore(board.store, ({ viewport }) => farTextSize(viewport?.zoom ?? 1));

  return (
    <>
      <div
        ref={element}
        className="canvas-board"
        data-zoom={zoom}
        data-large={isLarge || undefined}
        style={{ "--far": far } as CSSProperties}
      >
        <CardZoomContext value={zoom ?? "near"}>
          <ReactFlow
            {...componentSettings}
            {...handlers}
            aria-label={t("画布", "Canvas")}
            nodes={mounted as BoardNode[]}
            defaultViewport={storedViewport ?? undefined}
            nodesDraggable={layout.hasMouse || !layout.hasTouchGestures}
            panOnScroll={layout.isApp}
            zoomOnScroll={!layout.isApp}
            zoomOnDoubleClick={layout.isApp && !layout.isTablet}
          >
            <CanvasDots board={board} />
            {isIos ? (
              <IosEdgeOverlay board={board} />
            ) : (
              <ViewportPortal>
                <svg className="canvas-drawing" aria-hidden="true">
                  <LinesAndTiles board={board} animatesLines />
                </svg>
              </ViewportPortal>
            )}
          </ReactFlow>
        </CardZoomContext>
        {!layout.isMobileLayout && <BoardMinimap board={board} />}
        <ZoomControls board={board} />
        <StatusPanel board={board} />
      </div>
      <CardList board={board} onOpen={open} />
    </>
  );
};

/** The component pans, zooms, measures, drags and resizes. Selection, keys and lines are the board's. */
const componentSettings = {
  nodeTypes: canvasNodeTypes,
  minZoom,
  maxZoom,
  nodeDragThreshold: 3,
  nodesConnectable: false,
  elementsSelectable: false,
  disableKeyboardA11y: true,
  deleteKeyCode: null,
  selectionKeyCode: null,
  multiSelectionKeyCode: null,
  panActivationKeyCode: null,
  proOptions: { hideAttribution: true },
} satisfies ReactFlowProps<BoardNode>;

const componentHandlers = (board: Board, layout: BoardLayout, open: OpenCard): ReactFlowProps<BoardNode> => ({
  onViewportChange: (viewport) => board.viewportChanged(viewport),
  onNodesChange: (changes) => board.nodesChanged(changes.toArray()),
  // From here on the node holds the card's place and the app's store does not, until the end of
  // the drag saves it. The steps between arrive as node changes.
  onNodeDragStart: (_, { id }) => board.beginDrag(id, false),
  onNodeDragStop: () => board.endDrag(),
  onNodeClick: (_, { id }) => open(id),
  onPaneClick: (click) => {
    // A card that is not mounted is unknown to the component, so a click on its tile is reported
    // as one on the empty pane. Only when no card is found there may the click clear the
    // selection.
    const tileId = pointedCard(board, click);
    if (tileId !== null) open(tileId);
    else if (clearsSelection(layout, click.detail)) selectNode(null);
  },
});

const useBoard = (canvasId: string, storedViewport: Viewport | null, { isApp }: BoardLayout): Board => {
  const component = useReactFlow();
  // State holds one board for the whole mount; the arguments of later renders are ignored.
  const [board] = useState(() => new Board(canvasId, storedViewport, component));
  // Width and height are selected apart because plain numbers compare equal; a new object for both
  // would count as a change each time.
  const width = useViewportStore((state) => state.width);
  const height = useViewportStore((state) => state.height);

  useLayoutEffect(() => {
    // The board subscribes first, since that fills in its nodes; those after it then start with
    // the cards instead of an empty map.
    const ends = [
      board.subscribe(),
      rememberViewport(board),
      fitOnFirstShow(board),
      serveFocusRequests(board),
      revealLostCards(board, typedInCard),
      serveGuideFocus(board),
    ];
    if (isApp && !storedViewport) ends.push(keepCardsInSight(board));
    return () => {
      for (const end of ends) end();
    };
  }, [board, isApp, storedViewport]);

  // Stands after the effect above because effects run in order: the first size arrives when the
  // cards are read and the followers listen. A size such as 0 by 600 is held back, so the board
  // keeps its last real one, or null.
  useLayoutEffect(() => {
    if (width > 0 && height > 0) board.sizeChanged({ width, height });
  }, [board, width, height]);
  return board;
};

/** The same function whatever the shell hands in, so that no gesture is cut off by a render of the shell. */
const useOpenCard = (canvasId: string, layout: BoardLayout, listeners: OpenCardListeners): OpenCard => {
  const latest = useRef(listeners);
  // Has no dependency list on purpose: the listeners are a new object at every render, and each
  // commit must store the newest.
  useLayoutEffect(() => {
    latest.current = listeners;
  });
  return useCallback((nodeId) => openCard({ canvasId, nodeId }, layout, latest.current), [canvasId, layout]);
};

const useGestures = (board: Board, { hasTouchGestures, isApp }: BoardLayout, open: OpenCard) => {
  const element = useRef<HTMLDivElement>(null);
  // Any change of a dependency detaches the listeners and attaches new ones, which is why the
  // function for opening a card has to stay the same between renders.
  useEffect(() => {
    if (!element.current) return undefined;
    const endMouse = subscribeToMouseAndKeys(element.current, board, open, !isApp);
    const endFingers = hasTouchGestures ? subscribeToTouches(element.current, board, open) : null;
    const endMarks = isIos ? null : markPans(element.current, board);
    return () => {
      endMouse();
      endMarks?.();
      endFingers?.();
    };
  }, [board, hasTouchGestures, isApp, open]);
  return element;
};
