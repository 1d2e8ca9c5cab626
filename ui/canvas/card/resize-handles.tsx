/*
 * Puts a resize control on each corner of a card and saves the new geometry when the drag ends.
 * Between start and end, the shared canvasInteraction names the card being resized, and a ref
 * keeps the geometry from before.
 */
import { NodeResizeControl, type OnResizeEnd, type OnResizeStart, type ResizeParams } from "@xyflow/react";
import { memo, useCallback, useEffect, useRef } from "react";
import { saveGeometry } from "#ui/store/editing/card-geometry.ts";
import { canvasInteraction } from "../canvas-interaction.ts";

const corners = ["top-left", "top-right", "bottom-left", "bottom-right"] as const;
const sizeLimits = { minWidth: 260, minHeight: 150, maxWidth: 1_000, maxHeight: 1_200 };

/** The handlers keep their identity: the canvas component drops a resize under way when they change. */
export const ResizeHandles = memo(({ nodeId }: { readonly nodeId: string }) => {
  const atStart = useRef<ResizeParams | null>(null);

  const start = useCallback<OnResizeStart>(
    (_, geometry) => {
      atStart.current = geometry;
      canvasInteraction.resizingNodeId = nodeId;
    },
    [nodeId],
  );

  const end = useCallback<OnResizeEnd>(
    (_, { x, y, width, height }) => {
      const before = atStart.current;
      atStart.current = null;
      canvasInteraction.resizingNodeId = null;
      // A press that changes nothing, or an end without a start, saves nothing.
      if (!before || (before.x === x && before.y === y && before.width === width && before.height === height)) return;
      void saveGeometry(nodeId, x, y, width, height, { x: before.x, y: before.y });
    },
    [nodeId],
  );

  useEffect(
    () => () => {
      // Handles that vanish in mid-drag must not leave the mark behind. The comparison spares a
      // mark that another card has set since.
      if (canvasInteraction.resizingNodeId === nodeId) canvasInteraction.resizingNodeId = null;
    },
    [nodeId],
  );

  return corners.map((corner) => (
    <NodeResizeControl key={corner} position={corner} {...sizeLimits} onResizeStart={start} onResizeEnd={end} />
  ));
});
