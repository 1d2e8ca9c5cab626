import type { Size } from "#engine/store/records/workspace-state.ts";
import type { Card } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { autoLayout } from "#ui/store/editing/card-geometry.ts";
import { tallestHeight } from "../../card/tallest-height.ts";
import { type BoardNode, type BoardNodes, isLargeCanvas } from "./board-nodes.ts";

/** Undo must bring back the places that the cards were seen at, and most of these are stored nowhere. */
export const arrangeCards = (nodes: BoardNodes): Promise<void> => {
  const cards = appStore.getState().nodes;
  const sizeOf = (node: BoardNode): Size => (isLargeCanvas(nodes) ? safeSize(node, cards.get(node.id)) : node.rect);
  return autoLayout(
    new Map(Array.from(nodes.values(), (node) => [node.id, sizeOf(node)])),
    Array.from(nodes.values(), ({ id, position }) => ({ id, position })),
  );
};

/** Most cards of a large canvas have never been measured, or have grown out of sight: each gets the room it may need. */
const safeSize = ({ rect: { width, height } }: BoardNode, card: Card | undefined): Size => ({
  width,
  height: Math.max(height, card ? tallestHeight(card) : 0),
});
