import { isSameData } from "#engine/shared/plain-data.ts";
import { type BoardNodes, isLargeCanvas } from "./board-nodes.ts";

export interface ListedCard {
  readonly id: string;
  readonly name: string;
}

/** A small canvas has all its cards on the page, and needs no list. */
export const listCards = (nodes: BoardNodes, previous: readonly ListedCard[]): readonly ListedCard[] => {
  const listed = isLargeCanvas(nodes)
    ? Array.from(nodes.values(), ({ id, ariaLabel = "" }) => ({ id, name: ariaLabel }))
    : [];
  return isSameData(listed, previous) ? previous : listed;
};
