import type { CodebaseWorkspaceView } from "#engine/context/codebase/codebase-records.ts";
import { computeUnread } from "#engine/notices/unread-cards.ts";
import { dropPendingCodebases } from "../account/codebases.ts";
import { type AppState, type Card, initialAppState } from "../app-state.ts";
import { appStore } from "../app-store.ts";
import { goOnWithPath } from "../cards/going-on.ts";
import type { PendingSend, SentText } from "../cards/pending-send-guard.ts";
import { hiddenByPendingDeletes } from "../cards/staged-subtrees.ts";
import { mergeStreamingNode } from "../cards/stream-text.ts";
import { readOpenDetail, readWaitingCard, writeLastCanvas, writeOpenDetail } from "../local-memory.ts";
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
  showNoCards(session);
};

/** For a message that is about to leave. The card that comes of it is held back until the end, when its canvas is refreshed. */
export const beginPendingSend = (
  message: SentText,
  session: StoreSession,
): Pick<PendingSend, "answered"> & { end(): void } => {
  const { canvasId } = message;
  const { currentCanvasId, nodes } = appStore.getState();
  const pending = session.pendingSends.begin(message, currentCanvasId === canvasId ? nodes : initialAppState.nodes);
  return {
    answered: pending.answered,
    end: () => {
      if (pending.end() && !session.ended) openCanvas(canvasId, { expectedCanvasId: canvasId }).catch(() => undefined);
    },
  };
};

/** For a canvas that is gone. Another that the user has asked for meanwhile still comes. */
export const leaveCanvas = (canvasId: string): void => {
  const session = storeSession();
  session.canvasLoadRequests.invalidate(canvasId);
  if (appStore.getState().currentCanvasId === canvasId) showNoCards(session);
};

const showNoCards = ({ unlistedCards }: StoreSession): void => {
  unlistedCards.update(appStore.getState().nodes);
  appStore.setState(canvasWithoutCards(null));
};

export const canvasWithoutCards = (currentCanvasId: string | null): Partial<AppState> => ({
  restoreCanvasWhenAvailable: false,
  currentCanvasId,
  nodes: initialAppState.nodes,
  selectedNodeId: null,
  activeCodebases: initialAppState.activeCodebases,
});

const loadCanvas = async (canvasId: string, session: StoreSession): Promise<void> => {
  const loads = session.canvasLoadRequests;
  const load = loads.begin(canvasId);
  const read = (): Promise<CanvasContent> => readContent(canvasId, session);
  const [result] = await Promise.allSettled([loads.afterSaves(read)]);
  const worth = loads.end(load);
  if (session.ended || worth === "unwanted") return;
  if (result.status === "rejected") throw result.reason;
  if (worth === "outdated") return loadCanvas(canvasId, session);
  session.unlistedCards.forget(result.value.deletedIds);
  showCanvas(canvasId, result.value, session);
};

interface CanvasContent {
  readonly listed: readonly Card[];
  readonly codebases: readonly CodebaseWorkspaceView[];
  readonly deletedIds: readonly string[];
}

const readContent = async (canvasId: string, { unlistedCards }: StoreSession): Promise<CanvasContent> => {
  const [listed, codebases, deletedIds] = await Promise.all([
    api.node.tree(canvasId),
    api.codebase.listForCanvas(canvasId),
    unlistedCards.isEmpty ? [] : api.node.deletedIds(),
  ]);
  return { listed, codebases, deletedIds };
};

/** In one change of state, so that no view sees a card that has not caught up with its events. */
const showCanvas = (canvasId: string, { listed, codebases }: CanvasContent, session: StoreSession): void => {
  const state = appStore.getState();
  const wasOpen = state.currentCanvasId === canvasId;
  session.unlistedCards.update(state.nodes);
  const visible = session.pendingSends.visible(canvasId, wasOpen ? state.nodes : null, listed);
  const nodes = mergeCanvasNodes(
    wasOpen ? state.nodes : initialAppState.nodes,
    session.unlistedCards.complete(canvasId, visible),
    (card) => session.earlyStreamEvents.catchUp(card),
  );
  const remembered = readOpenDetail(canvasId);
  const selectedNodeId = chooseSelection(
    wasOpen ? (state.selectedNodeId ?? "") : remembered,
    nodes,
    hiddenByPendingDeletes(nodes, canvasId, state.pendingNodeDeletes),
  );
  // Who left at the end of a path has seen nothing of what follows there now.
  const knownBefore = readWaitingCard(canvasId) === selectedNodeId ? initialAppState.nodes : nodes;
  writeLastCanvas(canvasId);
  if (remembered === null) writeOpenDetail(canvasId, selectedNodeId);
  const receipts = state.settings?.conversationReadReceipts;
  appStore.setState({
    restoreCanvasWhenAvailable: false,
    currentCanvasId: canvasId,
    nodes,
    ...goOnWithPath(
      { ...state, currentCanvasId: canvasId, nodes, selectedNodeId },
      wasOpen ? state.nodes : knownBefore,
    ),
    unreadNodeCanvasIds: computeUnread(nodes.values(), canvasId, receipts, state.unreadNodeCanvasIds),
    activeCodebases: shareStructure(state.activeCodebases, codebases),
    ...(state.currentCanvasId === null && { composerResetTick: state.composerResetTick + 1 }),
    ...(!wasOpen && { ...dropPendingCodebases(session), detailTopRequest: null, canvasFocusRequest: null }),
  });
  saveEarlyMoves(canvasId, listed, nodes, session);
};

/** Of cards that were moved before the engine had them. */
const saveEarlyMoves = (
  canvasId: string,
  listed: readonly Card[],
  nodes: AppState["nodes"],
  { canvasLoadRequests }: StoreSession,
): void => {
  const moves = listed.flatMap(({ id, position: stored }) => {
    const { position, size } = nodes.get(id) ?? {};
    return position && !stored ? { id, position, ...(size && { size }) } : [];
  });
  if (moves.length === 0) return;
  canvasLoadRequests.whileSaving(api.canvas.setPositions(canvasId, moves)).catch((error: unknown) => {
    console.warn("Moves of cards from a computer could not be saved", error);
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
