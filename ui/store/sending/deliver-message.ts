import type { UnfinishedSend } from "#engine/host/api/data/node-api.ts";
import { UnconfirmedError } from "#engine/remote/commands/unconfirmed-error.ts";
import type { LiveInputOptions } from "#engine/remote/controller/agent-message.ts";
import { warnActionFailed } from "#engine/shared/attempt-action.ts";
import { AccountChangedError } from "#engine/shared/errors.ts";
import type { AppState, Card, CardDelivery } from "../app-state.ts";
import { appStore } from "../app-store.ts";
import { beginPendingSend } from "../canvases/open-canvas.ts";
import { markNodeRead } from "../canvases/read-state.ts";
import { cleanErrorMessage } from "../error-text.ts";
import { withEntry } from "../immutable-updates.ts";
import { type StoreSession, storeSession } from "../store-session.ts";
import { changeUnlistedCard, confirmDelivery, removeUnlistedCard } from "./delivery-cards.ts";
import type { MessageRequest, SendArguments } from "./send-types.ts";
import { deliveryPlaceholder } from "./sent-card.ts";

/**
 * Sends a message to the agent on a computer, which may take minutes. A placeholder stands for it at once; it becomes the
 * computer's card, goes when the message was taken back, or tells why it failed. Returns the placeholder's id.
 */
export const deliverMessage = (
  request: MessageRequest,
  onReturned: SendArguments["onReturned"],
  session: StoreSession,
): string => {
  const placeholder = deliveryPlaceholder(request);
  const isOpen = appStore.getState().currentCanvasId === placeholder.canvasId;
  session.canvasLoadRequests.outdate(placeholder.canvasId);
  const pending = beginPendingSend(request, session);
  void follow(placeholder, request, onReturned, session).finally(() => pending.end());
  if (isOpen) appStore.setState(({ nodes }) => withPlaceholder(nodes, placeholder));
  return placeholder.id;
};

/**
 * Messages that were on their way when the app ended, or when another account came on screen, show again until it is known
 * what becomes of them. A card that has come of one meanwhile stands beside it for that long.
 */
export const resumeDeliveries = async (returnOf: ReturnOf, resumeInput: ResumeInput): Promise<void> => {
  const session = storeSession();
  const unfinished = await api.node.unfinished();
  if (unfinished.length === 0) return;
  const deletedIds = new Set(await api.node.deletedIds());
  if (session.ended) return;
  const { canvases } = appStore.getState();
  /** By canvas, until the cards of these messages are there. */
  const arrivals = new Map<string, Promise<unknown>>();
  for (const { request, startedAt, progress } of unfinished) {
    const { canvasId, parentId, deliveryId, liveInput } = request;
    const hasPlace = canvases.some(({ id }) => id === canvasId) && !deletedIds.has(parentId ?? "");
    const arrival = arrivals.get(canvasId) ?? Promise.resolve();
    // The turn that it is for may be that of an earlier one.
    if (hasPlace && liveInput) void arrival.then(() => session.ended || resumeInput(request, liveInput));
    else if (hasPlace) {
      const placeholder = deliveryPlaceholder(request, { id: deliveryId, startedAt, progress });
      const following = follow(placeholder, request, returnOf(request), session);
      arrivals.set(
        canvasId,
        arrival.then(() => following),
      );
    } else {
      api.node.cancel(deliveryId).catch((error) => warnActionFailed("撤回已删除位置的消息", error));
    }
  }
};

/** Gives what is to happen with the text of such a message when it does not get to its computer. */
export type ReturnOf = (request: UnfinishedSend["request"]) => SendArguments["onReturned"];

/** Goes on with what was said to a running turn: no card comes of that. */
export type ResumeInput = (request: UnfinishedSend["request"], options: LiveInputOptions) => void;

const withPlaceholder = (nodes: AppState["nodes"], placeholder: Card): Partial<AppState> => ({
  nodes: withEntry(nodes, placeholder.id, placeholder),
  selectedNodeId: placeholder.id,
  canvasFocusRequest: { canvasId: placeholder.canvasId, nodeId: placeholder.id, gently: true },
  banner: null,
});

const follow = async (
  placeholder: Card,
  request: MessageRequest,
  onReturned: SendArguments["onReturned"],
  session: StoreSession,
): Promise<void> => {
  const { id, canvasId } = placeholder;
  session.unlistedCards.set(placeholder, appStore.getState().currentCanvasId === canvasId);
  if (onReturned) session.onReturned.set(id, onReturned);
  try {
    const { nodeId, cancelled } = await api.node.send({ ...request, deliveryId: id });
    if (session.ended) return;
    session.canvasLoadRequests.outdate(canvasId);
    if (nodeId === id) return removeUnlistedCard(id, session);
    markNodeRead(request.parentId);
    confirmDelivery(id, nodeId, cancelled ? "cancelled" : undefined, session);
  } catch (error) {
    // A stop on its way may still find out what has become of the message, and takes the placeholder away.
    await endOfStop(id);
    if (session.ended) return;
    // Once its account is signed in again, it goes on.
    const mayHaveRun = error instanceof UnconfirmedError || error instanceof AccountChangedError;
    changeUnlistedCard(id, session, (card) => ({
      ...card,
      status: "error",
      error: cleanErrorMessage(error),
      delivery: { startedAt: card.createdAt, ...card.delivery, state: "failed", finishedAt: Date.now(), mayHaveRun },
    }));
    if (!mayHaveRun) session.onReturned.get(id)?.(false);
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

/** Whether it was on its way to the computer, as far as was heard. */
export const hasLeft = (delivery: CardDelivery | undefined): boolean =>
  delivery?.progress?.phase !== "preparing" && delivery?.progress?.phase !== "uploading";
