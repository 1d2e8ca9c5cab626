/*
 * Turns the board's nodes and edges into SVG paths, limited to what overlaps the drawn area. Lines
 * and tiles are each given a look, grouped by it, and joined into one path per group. On a small
 * canvas lines keep their ids and so stay separate, and no tiles are drawn. Without a drawn area
 * nothing is rendered.
 */
import { getSmoothStepPath } from "@xyflow/react";
import { memo } from "react";
import { useStore } from "zustand";
import { groupBy } from "#engine/shared/group-by.ts";
import type { Board } from "../board.ts";
import type { BoardEdge } from "../cards/board-edges.ts";
import { type BoardNode, type BoardNodes, isLargeCanvas } from "../cards/board-nodes.ts";
import { joinRects, type Rect, rectsOverlap } from "../view-geometry.ts";
import "./drawing.css";
import { outlinePath } from "./outline-path.ts";

interface LinesAndTilesProps {
  readonly board: Board;
  readonly animatesLines: boolean;
}

interface DrawingProps {
  readonly nodes: BoardNodes;
  readonly area: Rect;
}

/**
 * What lies under the cards, in the canvas's own units: the lines between them, and on a large canvas a tile for each,
 * which is all there is of a card that is not on the page. There all that looks alike is one path: a thousand elements
 * would cost their time in every frame of a pan.
 */
export const LinesAndTiles = memo(({ board, animatesLines }: LinesAndTilesProps) => {
  const nodes = useStore(board.store, (state) => state.nodes);
  const edges = useStore(board.store, (state) => state.edges);
  // The area keeps its identity through most steps of a pan, so those do not render the drawing
  // again.
  const area = useStore(board.store, (state) => state.drawnArea);
  return (
    area && (
      <>
        <Lines nodes={nodes} area={area} edges={edges} animatesLines={animatesLines} />
        {isLargeCanvas(nodes) && <Tiles nodes={nodes} area={area} />}
      </>
    )
  );
});

interface LinesProps extends DrawingProps {
  readonly edges: readonly BoardEdge[];
  readonly animatesLines: boolean;
}

const Lines = ({ nodes, area, edges, animatesLines }: LinesProps) => {
  const lines = edges.flatMap(({ id, source, target, onPath, isRunning }) => {
    const [from, to] = [nodes.get(source)?.rect, nodes.get(target)?.rect];
    // Tests the rectangle around both cards, since a line can cross the area while its ends lie
    // outside. With an area from y 0 to 1000, a parent at -500 and a child at 1200 directly below
    // still have their line drawn.
    if (!from || !to || !rectsOverlap(joinRects(from, to), area)) return [];
    const look = `react-flow__edge${onPath ? " on-path" : ""}${isRunning && animatesLines ? " animated" : ""}`;
    // Leaving out the id on a large canvas makes the look the grouping key below, which merges all
    // lines that look alike.
    return { id: isLargeCanvas(nodes) ? undefined : id, look, path: linePath(from, to) };
  });
  return [...groupBy(lines, ({ id, look }) => id ?? look)].map(([key, alike]) => (
    <g key={key} className={alike[0]?.look} data-id={alike[0]?.id}>
      <path className="react-flow__edge-path" d={alike.map(({ path }) => path).join("")} />
    </g>
  ));
};

/**
 * Runs from the middle of the parent's lower edge to the middle of the child's upper one. For
 * cards 340 by 200 at (0, 0) and (388, 280), that is from (170, 200) to (558, 280).
 */
const linePath = (from: Rect, to: Rect): string =>
  getSmoothStepPath({
    sourceX: from.x + from.width / 2,
    sourceY: from.y + from.height,
    targetX: to.x + to.width / 2,
    targetY: to.y,
    offset: 20,
    borderRadius: 5,
  })[0];

/** As on the card. */
const cornerRadius = 13;
const flagWidth = 14;

const Tiles = ({ nodes, area }: DrawingProps) => {
  const tiled = [...nodes.values()].filter(({ rect }) => rectsOverlap(rect, area));
  // A flag is a strip down the left edge, drawn after the tiles so that it lies over them. It is
  // kept out of the look, so a flagged tile still shows its status.
  const flags = tiled.flatMap(({ rect, data }) => (data.isFlagged ? outlinePath({ ...rect, width: flagWidth }) : []));
  return (
    <>
      {[...groupBy(tiled, tileLook)].map(([look, alike]) => (
        <path
          key={look}
          className="card-tiles"
          data-look={look}
          d={alike.map(({ rect }) => outlinePath(rect, cornerRadius)).join("")}
        />
      ))}
      <path className="card-tile-flags" d={flags.join("")} />
    </>
  );
};

/**
 * Status goes first: unread and path are told apart only for cards that are done, and unread wins
 * over path.
 */
const tileLook = ({ status, data }: BoardNode) => {
  if (status !== "done") return status === "streaming" ? "running" : "failed";
  return data.isNewlyCompleted ? "unread" : data.onPath ? "path" : "plain";
};
