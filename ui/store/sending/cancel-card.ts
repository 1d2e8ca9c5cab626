import type { StoppedCard } from "#engine/host/api/data/node-api.ts";
import type { AppState, Card } from "../app-state.ts";
import { appStore, setBanner } from "../app-store.ts";
import { cleanErrorMessage } from "../error-text.ts";
import { withEntry, withId, withoutEntry, withoutId } from "../immutable-updates.ts";
import { type StoreSession, storeSession } from "../store-session.ts";
import { changeUnlistedCard, confirmDelivery, removeUnlistedCard, withEnd } from "./delivery-cards.ts";
import { isPlaceholder } from "./sent-card.ts";

/**
 * Stops a running card, which keeps what has come of its answer, or takes back a message on its way. What runs on another
 * device goes on until that device, or a computer, has stopped it; so does its card here.
 */
export const cancelNode = async (nodeId: string): Promise<void> => {
  const session = storeSession();
  const state = appStore.getState();
  const card = state.nodes.get(nodeId);
  if (!card || !canBeStopped(card) || state.stoppingNodeIds.has(nodeId)) return;
  const runsHere = session.earlyStreamEvents.isRunning(nodeId);
  appStore.setState({ stoppingNodeIds: withId(state.stoppingNodeIds, nodeId), ...(runsHere && stopped(state, card)) });
  try {
    const result = await api.node.cancel(nodeId);
    if (result && !session.ended) showStopped(card, result, session);
  } catch (error) {
    // Of a turn that has ended meanwhile there is nothing to report.
    if (session.ended || !appStore.getState().stoppingNodeIds.has(nodeId)) return;
    const banner = cleanErrorMessage(error);
    appStore.setState((now) => ({ banner, ...(runsHere && runningAgain(now, nodeId, session)) }));
    if (!isPlaceholder(card)) dropWithTurn(banner, nodeId);
  }
  if (!session.ended) appStore.setState((now) => ({ stoppingNodeIds: withoutId(now.stoppingNodeIds, nodeId) }));
};

const canBeStopped = ({ status, delivery }: Card): boolean => status === "streaming" || delivery?.state === "failed";

const stopped = ({ nodes, mediaSearchStatusByNodeId }: AppState, card: Card): Partial<AppState> => ({
  nodes: withEntry(nodes, card.id, { ...card, status: "cancelled", error: null }),
  mediaSearchStatusByNodeId: withoutEntry(mediaSearchStatusByNodeId, card.id),
});

/** What a computer says of the stop. The message may have had its card before it could be taken back. */
const showStopped = (
  card: Card,
  { status, nodeId, deliveryCancelled, mayHaveRun }: StoppedCard,
  session: StoreSession,
): void => {
  if (!isPlaceholder(card)) changeUnlistedCard(card.id, session, (now) => withEnd(now, status));
  else if (nodeId && nodeId !== card.id) confirmDelivery(card.id, nodeId, status, session);
  else if (deliveryCancelled) removeUnlistedCard(card.id, session, mayHaveRun);
};

/** Once the turn has ended by itself, there is no stop left to try again. On another canvas nobody can tell. */
const dropWithTurn = (banner: string, nodeId: string): void => {
  const unsubscribe = appStore.subscribe(({ banner: shown, nodes }) => {
    if (shown === banner && nodes.get(nodeId)?.status !== "streaming" && nodes.has(nodeId)) setBanner(null);
    if (shown !== banner) unsubscribe();
  });
};

/** The model goes on, and the card must not hide that: it shows what came meanwhile, and can be stopped again. */
const runningAgain = ({ nodes }: AppState, nodeId: string, session: StoreSession): Partial<AppState> => {
  const card = nodes.get(nodeId);
  if (card?.status !== "cancelled") return {};
  return { nodes: withEntry(nodes, nodeId, session.earlyStreamEvents.catchUp({ ...card, status: "streaming" })) };
};
