import type { AppState, DetailTopRequest } from "#ui/store/app-state.ts";
import type { Arrival } from "./reading-position.ts";

export interface CardOpening {
  readonly nodeId: string | null;
  readonly visit: Visit;
  /** The last request to show a card from its top that was met. */
  readonly servedRequest: DetailTopRequest | null;
}

/** A new one starts the view of the card afresh. Within one, a message on its way may become a computer's card. */
export interface Visit {
  readonly arrival: Arrival;
}

export interface ShownCard extends CardOpening {
  readonly nodeId: string;
}

export type OpeningState = Pick<AppState, "nodes" | "selectedNodeId" | "detailTopRequest">;

export const noOpening: CardOpening = { nodeId: null, visit: { arrival: "selected" }, servedRequest: null };

export const showsCard = (opening: CardOpening): opening is ShownCard => opening.nodeId !== null;

/**
 * What the panel shows in this state: the same opening while nothing asks for another. Reading selects the cards along
 * the path, and the panel stays; only a selection `fromOutside` moves it.
 */
export const nextOpening = (opening: CardOpening, state: OpeningState, fromOutside: boolean): CardOpening => {
  const { nodes, selectedNodeId, detailTopRequest } = state;
  const confirmedId = confirmedCard(opening.nodeId, nodes);
  if (confirmedId !== null) return { ...opening, nodeId: confirmedId };
  const request = detailTopRequest === opening.servedRequest ? null : detailTopRequest;
  const present = (id: string | null): string | null => (id !== null && nodes.has(id) ? id : null);
  // A card that reading has selected does not change the selection when it is opened; the request alone tells.
  const wantsSelected = fromOutside || request?.nodeId === selectedNodeId;
  const [selected, shown] = [present(selectedNodeId), present(opening.nodeId)];
  const nodeId = wantsSelected ? (selected ?? shown) : (shown ?? selected);

  if (request?.nodeId === nodeId) return { nodeId, visit: { arrival: "top" }, servedRequest: request };
  return nodeId === opening.nodeId ? opening : { ...opening, nodeId, visit: { arrival: "selected" } };
};

/** A message on its way has become a computer's card, under another id. For the reader it is the same one. */
const confirmedCard = (nodeId: string | null, nodes: OpeningState["nodes"]): string | null => {
  if (nodeId === null || nodes.has(nodeId)) return null;
  return [...nodes.values()].find(({ delivery }) => delivery?.clientId === nodeId)?.id ?? null;
};
