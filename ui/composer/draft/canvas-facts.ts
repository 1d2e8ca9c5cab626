import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { claudeCodeProviderId, codexAgentProviderId } from "#engine/shared/identifiers.ts";
import type { AppState, Card } from "#ui/store/app-state.ts";
import { highlightPathIds } from "#ui/store/card-choice.ts";
import { hiddenByPendingDeletes } from "#ui/store/cards/staged-subtrees.ts";

export type ExecutionMode = "chat" | AgentEngine;

/** What the composer must know of the open canvas, and can only learn by walking its cards. */
export interface CanvasFacts {
  /** Cards that wait for their deletion do not count. */
  readonly hasCards: boolean;
  /** The only mode in which it can go on; none while all its cards were written by hand. */
  readonly boundMode: ExecutionMode | undefined;
  /** The cards from the root to the selected one, both included. */
  readonly branchDepth: number;
}

export const canvasFactsOf = ({
  nodes,
  currentCanvasId,
  selectedNodeId,
  pendingNodeDeletes,
}: AppState): CanvasFacts => ({
  hasCards: nodes.size > hiddenByPendingDeletes(nodes, currentCanvasId, pendingNodeDeletes).size,
  boundMode: detectCanvasExecutionMode(nodes.values()),
  branchDepth: highlightPathIds(nodes, selectedNodeId).size,
});

/** An agent binds a canvas to itself, whatever else stands there. */
const detectCanvasExecutionMode = (cards: Iterable<Pick<Card, "providerId">>): ExecutionMode | undefined => {
  const providerIds = new Set(Array.from(cards, ({ providerId }) => providerId));
  if (providerIds.has(codexAgentProviderId)) return "codex";
  if (providerIds.has(claudeCodeProviderId)) return "claude-code";
  return [...providerIds].some(Boolean) ? "chat" : undefined;
};

let known: { readonly outline: readonly unknown[]; readonly facts: CanvasFacts } | undefined;

/** For views. A growing answer renews `nodes` many times a second and changes none of the facts, so it walks nothing. */
export const selectCanvasFacts = (state: AppState): CanvasFacts => {
  const outline = [state.currentCanvasId, state.nodes.size, state.selectedNodeId, state.pendingNodeDeletes];
  if (!known?.outline.every((part, index) => part === outline[index])) known = { outline, facts: canvasFactsOf(state) };
  return known.facts;
};

export const selectedCard = ({ nodes, selectedNodeId }: AppState): Card | undefined =>
  selectedNodeId === null ? undefined : nodes.get(selectedNodeId);

/** There are cards, and none is selected with which a message could go on. */
export const lacksBranchPoint = (state: AppState): boolean =>
  selectCanvasFacts(state).hasCards && selectedCard(state) === undefined;

export const isSelectedStreaming = (state: AppState): boolean => selectedCard(state)?.status === "streaming";

export const isSelectedStopping = ({ stoppingNodeIds, selectedNodeId }: AppState): boolean =>
  selectedNodeId !== null && stoppingNodeIds.has(selectedNodeId);
