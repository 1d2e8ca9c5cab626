import { isAgentProvider } from "#engine/shared/identifiers.ts";
import type { AppState, Card } from "../app-state.ts";
import { appStore } from "../app-store.ts";
import { withEntry, withId, withoutEntry, withoutId } from "../changed-copies.ts";
import { cleanErrorMessage } from "../error-text.ts";
import { type StoreSession, storeSession } from "../store-session.ts";

/** Stops a running card, which keeps what has come of its answer. */
export const cancelNode = async (nodeId: string): Promise<void> => {
  const session = storeSession();
  const state = appStore.getState();
  const card = state.nodes.get(nodeId);
  if (card?.status !== "streaming" || state.stoppingNodeIds.has(nodeId)) return;
  // An agent works on another computer, and has stopped only when that says so.
  const isAgent = isAgentProvider(card.providerId);
  appStore.setState({ stoppingNodeIds: withId(state.stoppingNodeIds, nodeId), ...(!isAgent && stopped(state, card)) });
  try {
    await api.node.cancel(nodeId);
  } catch (error) {
    // Of a turn that has ended meanwhile there is nothing to report.
    if (session.ended || !appStore.getState().stoppingNodeIds.has(nodeId)) return;
    appStore.setState((now) => ({
      banner: cleanErrorMessage(error),
      ...(!isAgent && runningAgain(now, nodeId, session)),
    }));
  }
  if (!session.ended) appStore.setState((now) => ({ stoppingNodeIds: withoutId(now.stoppingNodeIds, nodeId) }));
};

const stopped = ({ nodes, mediaSearchStatusByNodeId }: AppState, card: Card): Partial<AppState> => ({
  nodes: withEntry(nodes, card.id, { ...card, status: "cancelled", error: null }),
  mediaSearchStatusByNodeId: withoutEntry(mediaSearchStatusByNodeId, card.id),
});

/** The model goes on, and the card must not hide that: it shows what came meanwhile, and can be stopped again. */
const runningAgain = ({ nodes }: AppState, nodeId: string, session: StoreSession): Partial<AppState> => {
  const card = nodes.get(nodeId);
  if (card?.status !== "cancelled") return {};
  return { nodes: withEntry(nodes, nodeId, session.earlyStreamEvents.catchUp({ ...card, status: "streaming" })) };
};
