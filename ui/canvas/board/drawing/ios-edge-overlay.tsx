import { useLayoutEffect, useRef } from "react";
import type { Board, BoardState } from "../board.ts";
import { LinesAndTiles } from "./lines-and-tiles.tsx";

/** On iOS the lines lie in a layer of the screen's size, not in the one that is moved and scaled with the cards. */
export const IosEdgeOverlay = ({ board }: { readonly board: Board }) => {
  const canvas = useRef<SVGGElement>(null);

  // Set by hand, in the same step as the cards' layer: a render could come a frame later.
  useLayoutEffect(() => {
    const follow = ({ viewport }: BoardState, before?: BoardState): void => {
      if (!viewport || viewport === before?.viewport) return;
      canvas.current?.setAttribute("transform", `translate(${viewport.x} ${viewport.y}) scale(${viewport.zoom})`);
    };
    follow(board.store.getState());
    return board.store.subscribe(follow);
  }, [board]);

  return (
    <div data-ios-canvas-edges>
      <div data-ios-canvas-edge-motion>
        <svg aria-hidden="true">
          <g ref={canvas}>
            <LinesAndTiles board={board} animatesLines={false} />
          </g>
        </svg>
      </div>
    </div>
  );
};
