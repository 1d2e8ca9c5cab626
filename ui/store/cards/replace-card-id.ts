import type { AppState, Card } from "../app-state.ts";

/**
 * The open canvas with one card in the place of another: the selection, also that which an undo brings back, and a request
 * to show that one now go to it. With null the card is only taken away, and its parent is selected in its stead.
 */
export const replaceCardId = (state: AppState, oldId: string, card: Card | null): Partial<AppState> => {
  const old = state.nodes.get(oldId);
  if (!old) return {};
  const isHeld = card !== null && state.nodes.has(card.id);
  const nodes = [...state.nodes].flatMap(([id, held]): [string, Card][] => {
    if (id === card?.id) return [[id, card]];
    if (id !== oldId) return [[id, held]];
    return card && !isHeld ? [[card.id, card]] : [];
  });
  const selected = (id: string | null): string | null => (id === oldId ? (card?.id ?? old.parentId) : id);
  const { selectedNodeId, pendingNodeDeletes, canvasFocusRequest: request } = state;
  return {
    nodes: new Map(nodes),
    selectedNodeId: selected(selectedNodeId),
    pendingNodeDeletes: pendingNodeDeletes.map((deletion) => ({
      ...deletion,
      selectedBefore: selected(deletion.selectedBefore),
    })),
    canvasFocusRequest: request?.nodeId === oldId ? card && { ...request, nodeId: card.id } : request,
  };
};
