import type { AppState } from "#ui/store/app-state.ts";
import { appStore, requestDetailAtTop } from "#ui/store/app-store.ts";
import { goOnTo, hasStayed, newestBelow } from "#ui/store/cards/going-on.ts";
import { stopVoice, type VoiceConversation } from "../../draft/voice-store.ts";

/**
 * Keeps the newest card of a conversation before the user, from the selected one on. When the user turns to something else,
 * that ends the conversation.
 */
export const followVoiceCards = ({ stop, onCardCreated }: VoiceConversation): void => {
  const { selectedNodeId, nodes } = appStore.getState();
  let selected = selectedNodeId;
  let known = nodes;

  const follow = (state: AppState, previous: AppState): void => {
    if (!hasStayed(state, previous)) {
      stopVoice();
      return;
    }
    const newest = newestBelow(state, known);
    const card = newest === selected ? undefined : state.nodes.get(newest ?? "");
    selected = newest;
    known = state.nodes;
    if (!card || card.delivery) return;
    // The reader of a path may have been taken along already.
    if (card.id !== state.selectedNodeId) {
      const canvasFocusRequest = { canvasId: card.canvasId, nodeId: card.id };
      appStore.setState({ ...goOnTo(state, card.id), canvasFocusRequest });
    }
    requestDetailAtTop(card.id);
    onCardCreated?.();
  };
  stop.signal.addEventListener("abort", appStore.subscribe(follow));
};
