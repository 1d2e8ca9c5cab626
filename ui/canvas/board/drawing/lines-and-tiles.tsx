import { getSmoothStepPath } from "@xyflow/react";
import { memo } from "react";
import { useStore } from "zustand";
import type { Board } from "../board.ts";
import type { BoardEdge } from "../cards/board-edges.ts";
import { type BoardNode, isLargeCanvas } from "../cards/board-nodes.ts";
import { joinRects, type Rect, rectsOverlap } from "../view/view-geometry.ts";
import "./lines-and-tiles.css";

interface LinesAndTilesProps {
  readonly board: Board;
  readonly animatesLines: boolean;
}

/**
 * What lies under the cards, in the canvas's own units: the lines between them, and on a large canvas a tile for each,
 * which is all there is of a card that is not on the page.
 */
export const LinesAndTiles = memo(({ board, animatesLines }: LinesAndTilesProps) => {
  const nodes = useStore(board.store, (state) => state.nodes);
  const edges = useStore(board.store, (state) => state.edges);
  const area = useStore(board.store, (state) => state.drawnArea);
  if (!area) return null;

  const lines = [];
  for (const edge of edges) {
    const [from, to] = [nodes.get(edge.source)?.rect, nodes.get(edge.target)?.rect];
    if (!from || !to || !rectsOverlap(joinRects(from, to), area)) continue;
    const { id, onPath, isRunning } = edge;
    lines.push(<Line key={id} id={id} from={from} to={to} onPath={onPath} isRunning={isRunning && animatesLines} />);
  }
  const tiled = isLargeCanvas(nodes) ? [...nodes.values()].filter(({ rect }) => rectsOverlap(rect, area)) : [];
  return (
    <>
      <g>{lines}</g>
      <g>
        {tiled.map((node) => (
          <Tile key={node.id} node={node} />
        ))}
      </g>
    </>
  );
});

interface LineProps extends Pick<BoardEdge, "id" | "onPath" | "isRunning"> {
  readonly from: Rect;
  readonly to: Rect;
}

const Line = memo(({ id, from, to, onPath, isRunning }: LineProps) => {
  const [path] = getSmoothStepPath({
    sourceX: from.x + from.width / 2,
    sourceY: from.y + from.height,
    targetX: to.x + to.width / 2,
    targetY: to.y,
    offset: 20,
    borderRadius: 5,
  });
  return (
    <g className={`react-flow__edge${onPath ? " on-path" : ""}${isRunning ? " animated" : ""}`} data-id={id}>
      <path className="react-flow__edge-path" d={path} />
    </g>
  );
});

const Tile = memo(({ node }: { readonly node: BoardNode }) => (
  <>
    <rect className="card-tile" data-look={tileLook(node)} rx={13} {...node.rect} />
    {node.data.isFlagged && <rect className="card-tile-flag" {...node.rect} width={14} />}
  </>
));

const tileLook = ({ status, data }: BoardNode) => {
  if (status !== "done") return status === "streaming" ? "running" : "failed";
  return data.isNewlyCompleted ? "unread" : data.onPath ? "path" : undefined;
};
