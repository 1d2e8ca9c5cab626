import type { Node } from "../records/workspace-state.ts";

type Nodes = readonly Node[];

/** Where each card stands in a list. Lists that differ only in what their cards hold, or in cards at the end, share it. */
const places = new WeakMap<Nodes, Map<string, number>>();

const positionsIn = (nodes: Nodes): Map<string, number> => {
  const known = places.get(nodes) ?? new Map(nodes.map((node, place) => [node.id, place]));
  places.set(nodes, known);
  return known;
};

/** Finds a card without looking through all: a growing answer is saved again and again. */
export const findCard = (nodes: Nodes, id: string): Node | undefined => {
  const node = nodes[positionsIn(nodes).get(id) ?? -1];
  return node?.id === id ? node : undefined;
};

/** The list with the card in place of the one that has its id. Fails when there is none. */
export const withCard = (nodes: Nodes, changed: Node): Nodes => {
  const known = positionsIn(nodes);
  const next = nodes.with(known.get(changed.id) ?? nodes.length, changed);
  places.set(next, known);
  return next;
};

export const withNewCard = (nodes: Nodes, added: Node): Nodes => {
  const known = positionsIn(nodes);
  const next = [...nodes, added];
  places.set(next, known.set(added.id, nodes.length));
  return next;
};
