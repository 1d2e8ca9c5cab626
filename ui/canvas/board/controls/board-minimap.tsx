/*
 * Draws every card as a coloured outline in one SVG whose units are the canvas's own, and moves
 * the camera to where it is clicked. The view box spans the cards and the visible area together,
 * so the frame stays inside it even when the view has left the cards. It renders on each change of
 * the board's store, while the card paths depend on the nodes alone and are kept during a pan.
 */
import { type MouseEvent, memo, useMemo } from "react";
import { useStore } from "zustand";
import { useLanguage } from "#engine/language/use-language.ts";
import { groupBy } from "#engine/shared/group-by.ts";
import type { Board } from "../board.ts";
import { type BoardNode, type BoardNodes, boundsOf } from "../cards/board-nodes.ts";
import { outlinePath } from "../drawing/outline-path.ts";
import { centredOn, joinRects, type Rect, shownArea } from "../view-geometry.ts";
import "./controls.css";

/** All cards in small, with a frame around what the board shows. A click goes there. */
export const BoardMinimap = memo(({ board }: { readonly board: Board }) => {
  const { t } = useLanguage();
  const { nodes, viewport, size } = useStore(board.store);
  const bounds = useMemo(() => boundsOf(nodes), [nodes]);
  // Comes after the hooks, which must run in the same order in every render.
  if (!viewport || !size) return null;

  const shown = shownArea(viewport, size);
  const whole = joinRects(bounds ?? shown, shown);
  const extent = Math.max(whole.width, whole.height);
  // A margin of 3% of the longer side: 2000 by 1000 gains 60 on each side and becomes 2120 by
  // 1120.
  const { x, y, width, height } = grown(whole, extent * 0.03);

  const goThere = ({ currentTarget, clientX, clientY }: MouseEvent<SVGSVGElement>): void => {
    // The inverse screen matrix turns the clicked pixel into canvas units, and also accounts for
    // the empty strips when the proportions differ.
    const point = new DOMPoint(clientX, clientY).matrixTransform(currentTarget.getScreenCTM()?.inverse());
    board.camera.jumpTo(centredOn(point, size, viewport.zoom));
  };

  return (
    <div className="canvas-minimap">
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: keys reach the cards themselves, by Tab */}
      <svg role="img" aria-label={t("小地图", "Minimap")} viewBox={`${x} ${y} ${width} ${height}`} onClick={goThere}>
        <MinimapCards nodes={nodes} />
        <path className="canvas-minimap-mask" d={outlinePath(grown(whole, extent)) + outlinePath(shown)} />
      </svg>
    </div>
  );
});

/** One path for each colour, however many cards there are. */
const MinimapCards = memo(({ nodes }: { readonly nodes: BoardNodes }) =>
  [...groupBy(nodes.values(), minimapNodeColor)].map(([color, alike]) => (
    <path key={color} fill={color} d={alike.map(({ rect }) => outlinePath(rect, 20)).join("")} />
  )),
);

/**
 * The order decides: a flagged card that is streaming gets the flag's colour, and selection shows
 * only when nothing else applies.
 */
const minimapNodeColor = ({ data, status }: Pick<BoardNode, "data" | "status">): string => {
  if (data.isFlagged) return "#ef4444";
  if (data.isNewlyCompleted) return "var(--canvas-completion-border)";
  if (status === "streaming") return "var(--canvas-streaming)";
  if (status === "cancelled" || status === "error") return "var(--canvas-error)";
  return data.isSelected ? "var(--canvas-edge-active)" : "var(--canvas-minimap-node)";
};

const grown = ({ x, y, width, height }: Rect, by: number): Rect => ({
  x: x - by,
  y: y - by,
  width: width + 2 * by,
  height: height + 2 * by,
});
