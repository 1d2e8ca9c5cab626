import { computeUnread } from "#engine/notices/unread-cards.ts";
import { type AppState, type Card, initialAppState } from "../app-state.ts";
import { appStore } from "../app-store.ts";
import { hiddenByPendingDeletes } from "../cards/staged-subtrees.ts";
import { mergeStreamingNode } from "../cards/stream-text.ts";
import { readOpenDetail, writeLastCanvas, writeOpenDetail } from "../local-memory.ts";
import { type StoreSession, storeSession } from "../store-session.ts";
import { shareStructure } from "../structural-sharing.ts";

export interface OpenCanvasOptions {
  /** Makes it a refresh, which never gets in the user's way: it happens only while this canvas is the open one. */
  readonly expectedCanvasId?: string | null;
}

/** Opens a canvas, loads the open one again, or with null closes it. Fails when the cards cannot be read. */
export const openCanvas = async (
  canvasId: string | null,
  { expectedCanvasId }: OpenCanvasOptions = {},
): Promise<void> => {
  const session = storeSession();
  const loads = session.canvasLoadRequests;
  if (expectedCanvasId !== undefined) {
    // A load is on its way, and will do the refresh's work.
    if (loads.activeCanvasId !== null) return loads.outdate();
    if (appStore.getState().currentCanvasId !== expectedCanvasId) return;
  }
  if (canvasId) return loadCanvas(canvasId, session);
  loads.invalidate();
  appStore.setState(canvasWithoutCards(null));
};

/** For a canvas that is gone. Another that the user has asked for meanwhile still comes. */
export const leaveCanvas = (canvasId: string): void => {
  storeSession().canvasLoadRequests.invalidate(canvasId);
  if (appStore.getState().currentCanvasId === canvasId) appStore.setState(canvasWithoutCards(null));
};

export const canvasWithoutCards = (currentCanvasId: string | null): Partial<AppState> => ({
  restoreCanvasWhenAvailable: false,
  currentCanvasId,
  nodes: initialAppState.nodes,
  selectedNodeId: null,
});

const loadCanvas = async (canvasId: string, session: StoreSession): Promise<void> => {
  const loads = session.canvasLoadRequests;
  const load = loads.begin(canvasId);
  const [answer] = await Promise.allSettled([loads.afterSaves(() => api.node.tree(canvasId))]);
  const worth = loads.end(load);
  if (session.ended || worth === "unwanted") return;
  if (answer.status === "rejected") throw answer.reason;
  if (worth === "outdated") return loadCanvas(canvasId, session);
  showCanvas(canvasId, answer.value, session);
};

/** In one change of state, so that no view sees a card that has not caught up with its events. */
const showCanvas = (canvasId: string, listed: readonly Card[], session: StoreSession): void => {
  const state = appStore.getState();
  const wasOpen = state.currentCanvasId === canvasId;
  const nodes = mergeCanvasNodes(
    wasOpen ? state.nodes : initialAppState.nodes,
    wasOpen ? session.pendingSends.visible(canvasId, state.nodes, listed) : listed,
    (card) => session.earlyStreamEvents.catchUp(card),
  );
  const remembered = readOpenDetail(canvasId);
  const selectedNodeId = chooseSelection(
    wasOpen ? (state.selectedNodeId ?? "") : remembered,
    nodes,
    hiddenByPendingDeletes(nodes, canvasId, state.pendingNodeDeletes),
  );
  writeLastCanvas(canvasId);
  if (remembered === null) writeOpenDetail(canvasId, selectedNodeId);
  const { settings, newlyCompletedNodeIds, unreadNodeCanvasIds } = state;
  const receipts = settings?.conversationReadReceipts;
  appStore.setState({
    restoreCanvasWhenAvailable: false,
    currentCanvasId: canvasId,
    nodes,
    selectedNodeId,
    ...computeUnread(nodes.values(), canvasId, receipts, newlyCompletedNodeIds, unreadNodeCanvasIds),
    ...(!wasOpen && { detailTopRequest: null, canvasFocusRequest: null }),
  });
};

/** The engine says which cards there are. Of a running one, what is shown and what was heard may be further on. */
const mergeCanvasNodes = (
  shown: AppState["nodes"],
  listed: readonly Card[],
  catchUp: (card: Card) => Card,
): AppState["nodes"] => {
  const merged = listed.map((card) => {
    const local = shown.get(card.id);
    return [card.id, catchUp(local ? mergeStreamingNode(local, card) : card)] as const;
  });
  return shareStructure(shown, new Map(merged));
};

/** The wanted card, or none when the empty text is wanted. Where that cannot be, the newest card that shows. */
const chooseSelection = (
  wanted: string | null,
  nodes: AppState["nodes"],
  hidden: ReadonlySet<string>,
): string | null => {
  if (wanted === "") return null;
  if (wanted !== null && nodes.has(wanted) && !hidden.has(wanted)) return wanted;
  return [...nodes.keys()].findLast((nodeId) => !hidden.has(nodeId)) ?? null;
};

/** A card that waits for its deletion cannot be selected. */
export const selectNode = (nodeId: string | null): void => {
  const { nodes, currentCanvasId, pendingNodeDeletes, selectedNodeId } = appStore.getState();
  if (nodeId === null) writeOpenDetail(currentCanvasId, null);
  else if (hiddenByPendingDeletes(nodes, currentCanvasId, pendingNodeDeletes).has(nodeId)) return;
  if (nodeId !== selectedNodeId) appStore.setState({ selectedNodeId: nodeId });
};
