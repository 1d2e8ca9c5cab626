import type { Card } from "./app-state.ts";

export type DetailPaneMode = "empty-canvas" | "detail" | "hidden";

/** A new card takes the selection, unless the user has meanwhile turned from the card that it answers. */
export const selectionAfterSend = ({
  parentId,
  sentNodeId,
  currentSelectedNodeId,
}: {
  readonly parentId: string | null;
  readonly sentNodeId: string;
  readonly currentSelectedNodeId: string | null;
}): string | null => (parentId === null || parentId === currentSelectedNodeId ? sentNodeId : currentSelectedNodeId);

/** Whether the reader is still where the message was written, so that the view may move on to its card. */
export const shouldFollowSentNode = ({
  sentNode: { nodeId, canvasId, parentId },
  currentCanvasId,
  currentSelectedNodeId,
}: {
  readonly sentNode: { readonly nodeId: string; readonly canvasId: string; readonly parentId: string | null };
  readonly currentCanvasId: string | null;
  readonly currentSelectedNodeId: string | null;
}): boolean =>
  parentId !== null &&
  canvasId === currentCanvasId &&
  (currentSelectedNodeId === parentId || currentSelectedNodeId === nodeId);

export const detailPaneMode = ({
  hasNodes,
  hasSelectedNode,
  detailOpen,
  detailHostAvailable,
}: Readonly<
  Record<"hasNodes" | "hasSelectedNode" | "detailOpen" | "detailHostAvailable", boolean>
>): DetailPaneMode => {
  if (!hasNodes) return "empty-canvas";
  return hasSelectedNode && detailOpen && detailHostAvailable ? "detail" : "hidden";
};

/** The card and those above it, nearest first. Cards that name each other as parents do not make it loop. */
export const highlightPathIds = (
  cards: ReadonlyMap<string, Pick<Card, "id" | "parentId">>,
  nodeId: string | null | undefined,
): ReadonlySet<string> => {
  const path = new Set<string>();
  let card = nodeId ? cards.get(nodeId) : undefined;
  while (card && !path.has(card.id)) {
    path.add(card.id);
    card = card.parentId === null ? undefined : cards.get(card.parentId);
  }
  return path;
};

export const hasReasoning = (card: Pick<Card, "thinkingEnabled" | "reasoningMessage">): boolean =>
  card.thinkingEnabled || card.reasoningMessage !== "";

/** A finished card keeps its streaming look for as long as it is remembered: until its final text was painted. */
export const isVisuallyStreaming = (
  nodeId: string | null | undefined,
  status: Card["status"] | undefined,
  rememberedNodeId: string | null,
): boolean => Boolean(nodeId) && (status === "streaming" || (status === "done" && rememberedNodeId === nodeId));
