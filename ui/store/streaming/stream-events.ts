import type { NodeDeltaEvent, NodeDoneEvent, NodeErrorEvent, NodeMediaStatusEvent } from "#engine/shared/event-hub.ts";
import type { AppState } from "../app-state.ts";
import { appStore, growCard } from "../app-store.ts";
import { wasRead } from "../canvases/read-state.ts";
import { endedCard, furtherText, type StreamedField, type TurnEnding } from "../cards/stream-text.ts";
import { withEntry, withId, withoutEntry, withoutId } from "../immutable-updates.ts";
import { storeSession } from "../store-session.ts";

/** Taking the whole text and not its last piece, the store may join a turn at any point. */
type TextEvent = Pick<NodeDeltaEvent, "nodeId" | "textSoFar">;

export const applyDelta = (event: TextEvent): void => applyPiece("assistantMessage", event);

export const applyReasoningDelta = (event: TextEvent): void => applyPiece("reasoningMessage", event);

/** Runs fifty times a second for every running turn: nothing here may depend on the number of cards. */
const applyPiece = (field: StreamedField, { nodeId, textSoFar }: TextEvent): void => {
  storeSession().earlyStreamEvents.hear(nodeId, field, textSoFar);
  const { nodes } = appStore.getState();
  const card = nodes.get(nodeId);
  if (card?.status !== "streaming") return;
  const text = furtherText(card[field], textSoFar);
  if (text === card[field]) return;
  const grown = { ...card, [field]: text };
  // That there is a text at all is news for more views than those that show it.
  if (card[field].trimStart() === "") appStore.setState({ nodes: withEntry(nodes, nodeId, grown) });
  else growCard(grown);
};

/** May come twice for a card: the second changes its texts, but does not make it unread again. */
export const applyDone = (event: NodeDoneEvent): void =>
  appStore.setState((state) => ({ ...endTurn(state, { kind: "done", event }), ...markCompletionSeen(state, event) }));

export const applyError = (event: NodeErrorEvent): void =>
  appStore.setState((state) => endTurn(state, { kind: "error", event }));

const endTurn = ({ nodes, stoppingNodeIds }: AppState, ending: TurnEnding): Partial<AppState> => {
  storeSession().earlyStreamEvents.end(ending);
  const { nodeId } = ending.event;
  const card = nodes.get(nodeId);
  return {
    nodes: card ? withEntry(nodes, nodeId, endedCard(card, ending)) : nodes,
    stoppingNodeIds: withoutId(stoppingNodeIds, nodeId),
  };
};

/** The card becomes unread, unless it was read or answered already. The card above it has now been answered. */
const markCompletionSeen = (state: AppState, { nodeId, canvasId, parentId }: NodeDoneEvent): Partial<AppState> => {
  const { completionSeenNodeIds: seen, unreadNodeCanvasIds } = state;
  const unread = parentId === null ? unreadNodeCanvasIds : withoutEntry(unreadNodeCanvasIds, parentId);
  const marked = seen.has(nodeId) ? unread : withEntry(unread, nodeId, canvasId);
  const isOldNews = wasRead(state, nodeId) || [...state.nodes.values()].some((card) => card.parentId === nodeId);
  return {
    completionSeenNodeIds: withId(seen, nodeId),
    unreadNodeCanvasIds: isOldNews ? withoutEntry(unread, nodeId) : marked,
  };
};

export const applyNodeMediaStatus = ({ nodeId, ...search }: NodeMediaStatusEvent): void =>
  appStore.setState(({ mediaSearchStatusByNodeId: searches }) => ({
    mediaSearchStatusByNodeId:
      search.status === "idle" || search.status === "found"
        ? withoutEntry(searches, nodeId)
        : withEntry(searches, nodeId, search),
  }));
