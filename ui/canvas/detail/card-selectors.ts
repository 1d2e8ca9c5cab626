import { useShallow } from "zustand/react/shallow";
import type { AppState, Card } from "#ui/store/app-state.ts";
import { useAppStore } from "#ui/store/app-store.ts";
import { highlightPathIds } from "#ui/store/card-choice.ts";

/** A card without the two texts that grow. Only the blocks that show those take the whole card, and render as it does. */
export type CardFacts = Omit<Card, "assistantMessage" | "reasoningMessage">;

export const useCardFacts = (nodeId: string): CardFacts | undefined => useAppStore(({ nodes }) => nodes.get(nodeId));

/** The cards that lead to this one, the root first. */
export const useAncestors = (nodeId: string): readonly Card[] =>
  useAppStore(
    useShallow(({ nodes }) =>
      [...highlightPathIds(nodes, nodeId)]
        .slice(1)
        .reverse()
        .flatMap((id) => nodes.get(id) ?? []),
    ),
  );

/** Null also where the canvas does not hold the parent. */
export const parentIdOf = (nodes: AppState["nodes"], nodeId: string): string | null => {
  const parentId = nodes.get(nodeId)?.parentId ?? null;
  return parentId !== null && nodes.has(parentId) ? parentId : null;
};
