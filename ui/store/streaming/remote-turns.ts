/*
 * Brings what agents do on computers into the store, for turns that sync has not yet delivered. A
 * report for the open canvas first yields cards for unknown turns, then its texts and activities
 * are merged into all reported cards, and the store is set only if more than text has changed.
 * Cards taken over are also kept in the session's `unlistedCards`, and loads already under way are
 * outdated, since these may lack them. The summaries for all canvases are fetched separately.
 */
import type { NodeAgent, RemoteTurn } from "#engine/remote/devices/device-records.ts";
import { mergeRemoteTurn, remoteTurnToNode, rootTurnToNode } from "#engine/remote/devices/merge-turn.ts";
import { collectRemoteTurns } from "#engine/remote/devices/remote-turns.ts";
import { claudeCodeProviderId } from "#engine/shared/identifiers.ts";
import { activityInboxStore } from "../activity/activity-inbox-store.ts";
import type { AppState, Card } from "../app-state.ts";
import { appStore, growCard } from "../app-store.ts";
import { goOnTo, goOnWithPath } from "../cards/going-on.ts";
import { withEntry } from "../immutable-updates.ts";
import { sentCard } from "../sending/sent-card.ts";
import { storeSession } from "../store-session.ts";
import { shareStructure } from "../structural-sharing.ts";

type Cards = AppState["nodes"];

/** Takes over what the canvas's computer reports: cards that sync has not brought, and the newest texts of all others. */
export const adoptRemoteQueuedTurns = (canvasId: string, turns: readonly RemoteTurn[]): void => {
  const session = storeSession();
  const state = appStore.getState();
  const { nodes } = state;
  if (state.currentCanvasId !== canvasId) return;
  // Computers go on reporting cards that were deleted here.
  const existing = turns.filter(({ id }) => !activityInboxStore.isRemoved({ nodeId: id, canvasId }));
  // Only new cards pass through the guard of pending sends; the merging below goes over all of
  // `existing`.
  const adopted = adoptableCards(canvasId, nodes, session.pendingSends.visible(canvasId, nodes, existing));
  if (adopted.length > 0) session.canvasLoadRequests.outdate(canvasId);
  const merged = new Map([...nodes, ...adopted.map((card) => [card.id, card] as const)]);
  for (const turn of existing) {
    const card = merged.get(turn.id);
    if (card) merged.set(card.id, mergeReport(card, turn));
  }
  // Gives back the old objects wherever nothing differs, so comparing by identity is enough to
  // find the changed cards.
  const next = shareStructure(nodes, merged);
  const changed = [...next.values()].filter((card) => card !== nodes.get(card.id));
  for (const card of changed) session.unlistedCards.set(card, true);
  // If nothing has changed, the list is empty and the store is not touched. A single card with
  // more than grown text makes the whole map be set.
  if (changed.every((card) => hasOnlyGrown(nodes.get(card.id), card))) changed.forEach(growCard);
  else appStore.setState({ nodes: next, ...goOnWithPath({ ...state, nodes: next }, nodes) });
};

/** Then no view but its own needs to hear of it. See `AppState.nodes`. */
const hasOnlyGrown = (before: Card | undefined, card: Card): boolean => {
  if (!before) return false;
  // The card with its former texts. If it equals `before`, nothing but the texts has changed.
  const rest = { ...card, assistantMessage: before.assistantMessage, reasoningMessage: before.reasoningMessage };
  // First words do not count as mere growth: "" to "Working" sets the map, "Working" to "Working
  // on it" does not.
  const hadText = (["assistantMessage", "reasoningMessage"] as const).every(
    (field) => card[field] === before[field] || before[field].trimStart() !== "",
  );
  return hadText && shareStructure(before, rest) === before;
};

const mergeReport = (card: Card, turn: RemoteTurn): Card => {
  const merged = mergeRemoteTurn(card, turn);
  // When the merge hands back the same card, the activities are left out too, as for a card that
  // has already ended here.
  return merged === card || !turn.activities ? merged : { ...merged, agent: agentAtWork(card, turn.activities) };
};

const agentAtWork = ({ providerId, agent }: Card, activities: NodeAgent["activities"]): NodeAgent => {
  if (providerId === claudeCodeProviderId) return { type: "claude-code", activities };
  // A known codex agent keeps its other fields; without one the card is marked as remote.
  return { ...(agent?.type === "codex" ? agent : { type: "codex", remote: true }), activities };
};

/** Parents first, whatever the order of the report: a card takes after its parent. */
const adoptableCards = (canvasId: string, nodes: Cards, turns: readonly RemoteTurn[]): readonly Card[] => {
  const adopted = new Map<string, Card>();
  let count: number;
  // Passes over the report until one adds nothing. If "agent 2" is listed before its parent "agent
  // 1", the first pass adds "agent 1", the second "agent 2", and the third ends the loop.
  do {
    count = adopted.size;
    for (const turn of turns) {
      if (nodes.has(turn.id) || adopted.has(turn.id)) continue;
      const parent = turn.parentId === null ? undefined : (nodes.get(turn.parentId) ?? adopted.get(turn.parentId));
      const card = parent ? remoteTurnToNode(parent, turn) : rootTurnToNode(canvasId, turn);
      if (card) adopted.set(card.id, card);
    }
  } while (adopted.size > count);
  return [...adopted.values()];
};

/** An agent goes on with what had waited on the computer, or was said too late, in a card of its own. */
export const adoptResumedTurn = (parentId: string, nodeId: string, userMessage: string): void => {
  const session = storeSession();
  const state = appStore.getState();
  const { nodes } = state;
  const parent = nodes.get(parentId);
  // The new card takes canvas, provider and model from its parent, so without that nothing can be
  // made.
  if (!parent) return;
  const { canvasId, providerId, model } = parent;
  const card = sentCard(nodeId, { canvasId, parentId, content: userMessage, providerId, model });
  session.canvasLoadRequests.outdate(canvasId);
  session.unlistedCards.set(card, true);
  // A card that is already there is not overwritten by the empty one. The selection follows only
  // if the user is still on the parent.
  appStore.setState({
    nodes: nodes.has(nodeId) ? nodes : withEntry(nodes, nodeId, card),
    ...(state.selectedNodeId === parentId && goOnTo(state, nodeId)),
  });
};

/** What runs on computers, on all canvases. Fails with the engine's error. */
export const refreshRemoteActivity = async (): Promise<void> => {
  const session = storeSession();
  const devices = await api.remoteAgent.devices();
  // The account has changed during the wait, so the answer belongs to another one.
  if (session.ended) return;
  appStore.setState(({ canvases, completionSummaries, nodes, remoteActivitySummaries: before }) => {
    // For an id in both, the card on screen wins over the summary, being the later entry. Both are
    // read after the wait, so changes made meanwhile count.
    const known = new Map([...completionSummaries, ...nodes]);
    return {
      remoteActivitySummaries: collectRemoteTurns(devices, canvases, known, before, activityInboxStore.isRemoved),
    };
  });
};
