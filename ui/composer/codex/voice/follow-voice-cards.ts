import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import type { AppState, Card } from "#ui/store/app-state.ts";
import { appStore, requestDetailAtTop } from "#ui/store/app-store.ts";
import { hiddenByPendingDeletes } from "#ui/store/cards/staged-subtrees.ts";
import { stopVoice, type VoiceConversation } from "../../draft/voice-store.ts";

/**
 * Keeps the newest card of a conversation before the user, from the selected one on. When the user turns to something else,
 * that ends the conversation.
 */
export const followVoiceCards = ({ stop, onCardCreated }: VoiceConversation): void => {
  const { currentCanvasId: canvasId, selectedNodeId, nodes } = appStore.getState();
  let selected = selectedNodeId;
  let known = nodes;

  const follow = (state: AppState): void => {
    if (state.currentCanvasId !== canvasId || !leadsOn(state, known, selected)) {
      stopVoice();
      return;
    }
    const newest = newestBelow(state, known);
    const card = newest === selected ? undefined : state.nodes.get(newest ?? "");
    selected = newest;
    known = state.nodes;
    if (!card || !isCreatedByAgent(card)) return;
    // The reader of a path may have been taken along already.
    if (card.id !== state.selectedNodeId) {
      appStore.setState({ selectedNodeId: card.id, canvasFocusRequest: { canvasId: card.canvasId, nodeId: card.id } });
    }
    requestDetailAtTop(card.id);
    onCardCreated?.();
  };
  stop.signal.addEventListener("abort", appStore.subscribe(follow));
};

/** Whether the selected card goes on from the one that was selected before: it is new, and stands below it. */
const leadsOn = ({ nodes, selectedNodeId }: AppState, known: AppState["nodes"], from: string | null): boolean => {
  if (selectedNodeId === from) return true;
  const passed = new Set<string>();
  let card = nodes.get(selectedNodeId ?? "");
  while (card && !known.has(card.id) && !passed.has(card.id)) {
    // A message that was written meanwhile gets another id when it arrives.
    if (card.parentId === from || card.delivery?.clientId === from) return true;
    passed.add(card.id);
    card = nodes.get(card.parentId ?? "");
  }
  return false;
};

/** From the selected card down, as far as the agent has gone on. */
const newestBelow = (state: AppState, known: AppState["nodes"]): string | null => {
  const { nodes, selectedNodeId, currentCanvasId, pendingNodeDeletes } = state;
  if (nodes === known) return selectedNodeId;
  const hidden = hiddenByPendingDeletes(nodes, currentCanvasId, pendingNodeDeletes);
  const isNew = (card: Card): boolean => !known.has(card.id) && !hidden.has(card.id) && isCreatedByAgent(card);
  const created = new Set([...nodes.values()].filter(isNew));
  let newest = selectedNodeId;
  for (;;) {
    const next = [...created].find(({ parentId }) => parentId === newest);
    if (!next) return newest;
    created.delete(next);
    newest = next.id;
  }
};

/** And not by a message of the user's. */
const isCreatedByAgent = ({ providerId, delivery }: Card): boolean =>
  providerId === codexAgentProviderId && delivery === undefined;
