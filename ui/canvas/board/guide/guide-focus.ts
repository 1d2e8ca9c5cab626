import { isSameData } from "#engine/shared/plain-data.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { type GuideFocusRequest, onInterfaceEvent, sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import type { Board } from "../board.ts";
import type { Rect, Viewport } from "../view-geometry.ts";
import { animateViewport } from "./animate-viewport.ts";
import { frameCards, type Surroundings } from "./frame-cards.ts";

/**
 * Shows the cards that the guide for newcomers points at, clear of its panel and of the composer, and keeps them there
 * while they grow and the window changes. A view that the user has moved stays until the cards need another one.
 */
export const serveGuideFocus = (board: Board): Unsubscribe => {
  let framed: unknown = null;
  let lastTarget: Viewport | null = null;
  let isFirst = true;
  let stopTravel = (): void => {};
  let stopping = 0;

  const frame = (): void => {
    const { guideFocus, nodes, size, viewport } = board.store.getState();
    if (!guideFocus || !size || !viewport || board.isHoldingCard) return;
    const cards = guideFocus.nodeIds.flatMap((id) => nodes.get(id) ?? []);
    if (cards.length < guideFocus.nodeIds.length || !cards.every(({ measured }) => measured)) return;
    const rects = cards.map(({ rect }) => rect);
    const toFrame = { size, rects };
    if (rects.length === 0 || isSameData(toFrame, framed)) return;
    framed = toFrame;

    const around = readSurroundings(guideFocus);
    if (!around) return;
    const options = { enlarge: guideFocus.enlarge === true, isFirst };
    const { target, start } = frameCards(rects, board.camera.destination, around, options);
    if (lastTarget && isNearly(lastTarget, target)) return;
    lastTarget = target;
    isFirst = false;
    if (start) board.camera.jumpTo(start);
    if (!isNearly(board.camera.destination, target)) stopTravel = animateViewport(board.camera, target);
  };

  const unsubscribe = board.store.subscribe(frame);
  const stopListening = onInterfaceEvent("mossferry:guide-focus", (request) => {
    cancelAnimationFrame(stopping);
    framed = null;
    if (!request) {
      lastTarget = null;
      // Mostly the next request follows at once, and the view goes on from where it is.
      stopping = requestAnimationFrame(() => stopTravel());
    }
    board.pointGuideAt(request?.canvasId === board.canvasId ? request : null);
  });
  // The guide may have asked before there was a board.
  sendInterfaceEvent("mossferry:guide-focus-ready");
  return () => {
    unsubscribe();
    stopListening();
    cancelAnimationFrame(stopping);
    stopTravel();
  };
};

const isNearly = (one: Viewport, other: Viewport): boolean =>
  Math.abs(one.x - other.x) < 2 && Math.abs(one.y - other.y) < 2 && Math.abs(one.zoom - other.zoom) < 0.002;

const readSurroundings = ({ top, bottom, enlarge }: GuideFocusRequest): Surroundings | null => {
  const board = rectOf(".canvas-board");
  const hasNotices = document.querySelector("[data-guide-notifications] > *") !== null;
  return (
    board && {
      board,
      top,
      bottom: bottom ?? window.innerHeight,
      composer: enlarge ? null : rectOf(".composer-shell"),
      minimap: rectOf(".canvas-minimap"),
      coachHeight: hasNotices ? null : (rectOf(".onboarding-coach")?.height ?? null),
    }
  );
};

const rectOf = (selector: string): Rect | null => document.querySelector(selector)?.getBoundingClientRect() ?? null;
