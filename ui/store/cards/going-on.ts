import { claudeCodeProviderId, codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { currentDraftKey, placeOfDraft } from "../account/attachment-drafts.ts";
import type { AppState, Card } from "../app-state.ts";
import { appStore } from "../app-store.ts";
import { writeOpenDetail, writeWaitingCard } from "../local-memory.ts";
import { hiddenByPendingDeletes } from "./staged-subtrees.ts";

type Cards = AppState["nodes"];

/**
 * Takes the reader from the selected card to another without being asked. What is being written there, and whatever else
 * is kept by its `currentDraftKey`, goes along; the two cards change places with it, so that nothing is lost.
 */
export const goOnTo = (state: AppState, nodeId: string | null): Pick<AppState, "selectedNodeId" | "draftKeys"> => {
  const { draftKeys, selectedNodeId } = state;
  if (nodeId === selectedNodeId) return { selectedNodeId, draftKeys };
  const [left, reached] = [placeOfDraft(state), placeOfDraft({ ...state, selectedNodeId: nodeId })];
  const keys = new Map(draftKeys);
  keys.set(reached, draftKeys.get(left) ?? left).set(left, draftKeys.get(reached) ?? reached);
  return { selectedNodeId: nodeId, draftKeys: keys };
};

/** Whoever waits at the end of a path goes along with it, whichever way the new cards have come. */
export const goOnWithPath = (state: AppState, known: Cards): Pick<AppState, "selectedNodeId" | "draftKeys"> =>
  goOnTo(state, state.selectedNodeId === null ? null : newestBelow(state, known));

/** For the next time that its canvas opens: whoever leaves at the end of a path waits there for what comes meanwhile. */
export const rememberOpenCard = (nodeId: string): void => {
  const { nodes } = appStore.getState();
  const canvasId = nodes.get(nodeId)?.canvasId;
  if (canvasId === undefined) return;
  const isAtEnd = ![...nodes.values()].some(({ parentId }) => parentId === nodeId);
  writeOpenDetail(canvasId, nodeId);
  writeWaitingCard(canvasId, isAtEnd ? nodeId : null);
};

/** Whether the user is still with the same path: the view has gone on by itself, or with a message of the user's own. */
export const hasStayed = (state: AppState, previous: AppState): boolean => {
  const { nodes, selectedNodeId } = state;
  const left = previous.selectedNodeId;
  if (state.currentCanvasId !== previous.currentCanvasId) return false;
  if (selectedNodeId === left || currentDraftKey(state) === currentDraftKey(previous)) return true;
  const selected = nodes.get(selectedNodeId ?? "");
  if (selected && !previous.nodes.has(selected.id)) return selected.parentId === left;
  // A message that did not get away takes its card with it.
  return left !== null && !nodes.has(left) && previous.nodes.get(left)?.parentId === selectedNodeId;
};

/** From the selected card down, as far as agents have gone on since the known cards. */
export const newestBelow = (state: AppState, known: Cards): string | null => {
  const { nodes, selectedNodeId, currentCanvasId, pendingNodeDeletes } = state;
  if (nodes === known) return selectedNodeId;
  const hidden = hiddenByPendingDeletes(nodes, currentCanvasId, pendingNodeDeletes);
  const isNew = (card: Card): boolean => !known.has(card.id) && !hidden.has(card.id) && isCreatedByAgent(card);
  const nextIds = new Map<string | null, string>();
  for (const card of nodes.values()) {
    if (isNew(card) && !nextIds.has(card.parentId)) nextIds.set(card.parentId, card.id);
  }
  let newest = selectedNodeId;
  for (let next = nextIds.get(newest); next !== undefined; next = nextIds.get(newest)) {
    // Cards that name each other as parents must not keep it going.
    nextIds.delete(newest);
    newest = next;
  }
  return newest;
};

/** And not by a message that was sent from here. */
const isCreatedByAgent = ({ providerId, agent, delivery }: Card): boolean =>
  (agent !== undefined || providerId === codexAgentProviderId || providerId === claudeCodeProviderId) &&
  delivery === undefined;
