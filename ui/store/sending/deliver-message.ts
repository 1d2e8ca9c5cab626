import type { AppState, Card, CardDelivery } from "../app-state.ts";
import { appStore } from "../app-store.ts";
import { clearNewlyCompletedNode } from "../canvases/read-state.ts";
import { cleanErrorMessage } from "../error-text.ts";
import { withEntry } from "../immutable-updates.ts";
import type { StoreSession } from "../store-session.ts";
import { changeUnlistedCard, confirmDelivery, removeUnlistedCard } from "./delivery-cards.ts";
import type { MessageRequest, SendArguments } from "./send-types.ts";
import { deliveryPlaceholder } from "./sent-card.ts";

/**
 * Sends a message to the agent on a computer, which may take minutes. A placeholder stands for it at once; it becomes the
 * computer's card, goes when the message was taken back, or tells why it failed.
 */
export const deliverMessage = (
  request: MessageRequest,
  onReturned: SendArguments["onReturned"],
  session: StoreSession,
): { readonly placeholderId: string; readonly delivered: Promise<void> } => {
  const placeholder = deliveryPlaceholder(request);
  const isOpen = appStore.getState().currentCanvasId === placeholder.canvasId;
  session.unlistedCards.set(placeholder, isOpen);
  if (onReturned) session.onReturned.set(placeholder.id, onReturned);
  if (isOpen) appStore.setState(({ nodes }) => withPlaceholder(nodes, placeholder));
  return { placeholderId: placeholder.id, delivered: confirm(placeholder, request, session) };
};

const withPlaceholder = (nodes: AppState["nodes"], placeholder: Card): Partial<AppState> => ({
  nodes: withEntry(nodes, placeholder.id, placeholder),
  selectedNodeId: placeholder.id,
  canvasFocusRequest: { canvasId: placeholder.canvasId, nodeId: placeholder.id, gently: true },
  banner: null,
});

const confirm = async ({ id, canvasId }: Card, request: MessageRequest, session: StoreSession): Promise<void> => {
  try {
    const { nodeId, cancelled } = await api.node.send({ ...request, deliveryId: id });
    if (session.ended) return;
    session.canvasLoadRequests.outdate(canvasId);
    if (nodeId === id) return removeUnlistedCard(id, session);
    clearNewlyCompletedNode(request.parentId);
    confirmDelivery(id, nodeId, cancelled ? "cancelled" : undefined, session);
  } catch (error) {
    // A stop on its way may still find out what has become of the message, and takes the placeholder away.
    await endOfStop(id);
    if (session.ended) return;
    changeUnlistedCard(id, session, (card) => ({
      ...card,
      status: "error",
      error: cleanErrorMessage(error),
      delivery: { startedAt: card.createdAt, ...card.delivery, state: "failed", finishedAt: Date.now() },
    }));
    if (!hasLeft(session.unlistedCards.get(id)?.delivery)) session.onReturned.get(id)?.(false);
  }
};

/** Waits for a stop of the card that is on its way. */
const endOfStop = (nodeId: string): Promise<void> =>
  new Promise((done) => {
    const check = ({ stoppingNodeIds }: AppState): void => {
      if (stoppingNodeIds.has(nodeId)) return;
      unsubscribe();
      done();
    };
    const unsubscribe = appStore.subscribe(check);
    check(appStore.getState());
  });

/** Whether the computer may have the message, though nothing has been heard of it. */
export const hasLeft = (delivery: CardDelivery | undefined): boolean =>
  delivery?.progress?.phase !== "preparing" && delivery?.progress?.phase !== "uploading";
