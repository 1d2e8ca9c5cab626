/** Written by the card whose corner is being dragged, read by the board. Nothing renders for it. */
export const canvasInteraction: { resizingNodeId: string | null } = { resizingNodeId: null };
