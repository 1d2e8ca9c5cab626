import type { RemoteDeliveryProgressEvent } from "#engine/shared/event-hub.ts";
import { draftKey } from "../account/attachment-drafts.ts";
import type { Card } from "../app-state.ts";
import { appStore } from "../app-store.ts";
import { replaceCardId } from "../cards/replace-card-id.ts";
import { withEntry } from "../immutable-updates.ts";
import { type StoreSession, storeSession } from "../store-session.ts";
import { confirmedCard } from "./sent-card.ts";

/** Puts the computer's card in the place of the placeholder. Sync may have brought that card before. */
export const confirmDelivery = (
  placeholderId: string,
  nodeId: string,
  status: Card["status"] | undefined,
  session: StoreSession,
): void => {
  const state = appStore.getState();
  const placeholder = state.nodes.get(placeholderId) ?? session.unlistedCards.get(placeholderId);
  if (!placeholder) {
    changeUnlistedCard(nodeId, session, (card) => withEnd(card, status));
    return;
  }
  const confirmed = confirmedCard(placeholder, nodeId);
  const known = state.nodes.get(nodeId) ?? session.earlyStreamEvents.catchUp(confirmed);
  const card = withEnd({ ...known, delivery: confirmed.delivery }, status);
  session.unlistedCards.forget([placeholderId]);
  session.unlistedCards.set(card, state.nodes.has(placeholderId));
  appStore.setState(replaceCardId(state, placeholderId, card));
  if (state.nodes.has(nodeId)) joinDraftsBelow(placeholder, nodeId, session);
  session.onReturned.delete(placeholderId);
};

/** The card has stood beside its placeholder, and something may have been written below either. */
const joinDraftsBelow = ({ id, canvasId }: Card, nodeId: string, { onReturned }: StoreSession): void => {
  const [place, placeBefore] = [draftKey(canvasId, id), draftKey(canvasId, nodeId)];
  const { draftKeys } = appStore.getState();
  const key = draftKeys.get(placeBefore) ?? placeBefore;
  appStore.setState({ draftKeys: withEntry(draftKeys, place, key) });
  onReturned.get(id)?.(true, true, key);
};

/** A turn that has ended keeps its own end. */
export const withEnd = (card: Card, status: Card["status"] = card.status): Card =>
  card.status === "streaming" && status !== "streaming" ? { ...card, status } : card;

/** Its parent is selected in its stead. */
export const removeUnlistedCard = (
  nodeId: string,
  { unlistedCards, onReturned }: StoreSession,
  mayHaveRun = false,
): void => {
  onReturned.get(nodeId)?.(true, mayHaveRun);
  onReturned.delete(nodeId);
  unlistedCards.forget([nodeId]);
  appStore.setState((state) => replaceCardId(state, nodeId, null));
};

/** On screen, and for when its canvas comes back on screen. */
export const changeUnlistedCard = (
  nodeId: string,
  { unlistedCards }: StoreSession,
  change: (card: Card) => Card,
): void => {
  const { nodes } = appStore.getState();
  const shown = nodes.get(nodeId);
  const kept = unlistedCards.get(nodeId);
  if (kept) unlistedCards.set(change(shown ?? kept), shown !== undefined);
  if (shown) appStore.setState({ nodes: withEntry(nodes, nodeId, change(shown)) });
};

export const applyDeliveryProgress = ({ nodeId, progress }: RemoteDeliveryProgressEvent): void =>
  changeUnlistedCard(nodeId, storeSession(), (card) =>
    card.delivery?.state === "sending"
      ? { ...card, delivery: { ...card.delivery, progress: { ...card.delivery.progress, ...progress } } }
      : card,
  );
