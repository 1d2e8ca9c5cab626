import type { Board } from "../board.ts";
import type { Viewport } from "../view-geometry.ts";
import { LinesAndTiles } from "./lines-and-tiles.tsx";
import { useViewportEffect } from "./use-viewport-effect.ts";

/** On iOS the lines lie in a layer of the screen's size, not in the one that is moved and scaled with the cards. */
export const IosEdgeOverlay = ({ board }: { readonly board: Board }) => (
  <div data-ios-canvas-edges>
    <div data-ios-canvas-edge-motion>
      <svg aria-hidden="true" ref={useViewportEffect(board, moveLines)}>
        <LinesAndTiles board={board} animatesLines={false} />
      </svg>
    </div>
  </div>
);

/** The drawing moves as a whole: a transform inside it would have it laid out anew at every step. */
const moveLines = ({ style }: SVGSVGElement, { x, y, zoom }: Viewport): void => {
  style.transform = `translate(${x}px, ${y}px) scale(${zoom})`;
};
