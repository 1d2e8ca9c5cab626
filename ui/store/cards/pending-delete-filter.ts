import { useMemo } from "react";
import type { AppState, Card } from "../app-state.ts";
import { useAppStore } from "../app-store.ts";
import { idsFrom } from "./staged-subtrees.ts";

export type PendingDeleteFilter = (item: { readonly nodeId: string; readonly canvasId: string }) => boolean;

const nothingPending: PendingDeleteFilter = () => false;

/** Tells whether an item belongs to a card that is about to be deleted, on whichever canvas. */
export const usePendingDeleteFilter = (): PendingDeleteFilter => {
  const deletions = useAppStore((state) => state.pendingNodeDeletes);
  // Without a deletion, which is nearly always, no change of the cards is worth a render.
  const nodes = useAppStore((state) => (deletions.length > 0 ? state.nodes : null));
  const completionSummaries = useAppStore((state) => (deletions.length > 0 ? state.completionSummaries : null));
  return useMemo(() => {
    if (!nodes || !completionSummaries) return nothingPending;
    const rootIds = deletions.map(({ rootNodeId }) => rootNodeId);
    const nodeIds = idsFrom(knownCards({ nodes, completionSummaries }), rootIds);
    const canvasIds = new Set(deletions.flatMap(({ removesCanvas, canvasId }) => (removesCanvas ? canvasId : [])));
    return ({ nodeId, canvasId }) => nodeIds.has(nodeId) || canvasIds.has(canvasId);
  }, [deletions, nodes, completionSummaries]);
};

/** The cards of all canvases. The summaries may not know the newest of the open one, nor those that are `unlisted`. */
export const knownCards = (
  { completionSummaries, nodes }: Pick<AppState, "completionSummaries" | "nodes">,
  unlisted: readonly Card[] = [],
) =>
  new Map<string, Pick<Card, "id" | "parentId">>([
    ...unlisted.map((card) => [card.id, card] as const),
    ...completionSummaries,
    ...nodes,
  ]);
