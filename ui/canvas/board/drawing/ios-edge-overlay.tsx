import type { Board } from "../board.ts";
import type { Viewport } from "../view/view-geometry.ts";
import { LinesAndTiles } from "./lines-and-tiles.tsx";
import { useViewportEffect } from "./use-viewport-effect.ts";

/** On iOS the lines lie in a layer of the screen's size, not in the one that is moved and scaled with the cards. */
export const IosEdgeOverlay = ({ board }: { readonly board: Board }) => (
  <div data-ios-canvas-edges>
    <div data-ios-canvas-edge-motion>
      <svg aria-hidden="true">
        <g ref={useViewportEffect(board, moveLines)}>
          <LinesAndTiles board={board} animatesLines={false} />
        </g>
      </svg>
    </div>
  </div>
);

const moveLines = (lines: SVGGElement, { x, y, zoom }: Viewport): void =>
  lines.setAttribute("transform", `translate(${x} ${y}) scale(${zoom})`);
