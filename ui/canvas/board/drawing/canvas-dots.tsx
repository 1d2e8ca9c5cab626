import type { Board } from "../board.ts";
import type { Viewport } from "../view-geometry.ts";
import { useViewportEffect } from "./use-viewport-effect.ts";
import "./drawing.css";

const gap = 24;

/** The dots that show movement. A pan shifts their layer by less than one gap, and paints nothing. */
export const CanvasDots = ({ board }: { readonly board: Board }) => (
  <div className="canvas-dots" ref={useViewportEffect(board, moveDots)} />
);

const moveDots = ({ style }: HTMLDivElement, { x, y, zoom }: Viewport): void => {
  // From afar every other one, or every fourth, which is then large enough to be seen.
  const step = gap * zoom * (zoom >= 0.6 ? 1 : zoom >= 0.3 ? 2 : 4);
  style.backgroundSize = `${step}px ${step}px`;
  style.transform = `translate(${x % step}px, ${y % step}px)`;
};
