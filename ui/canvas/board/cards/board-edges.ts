import type { BoardCards } from "./board-cards.ts";

/** The line from a card to one of its children. */
export interface BoardEdge {
  readonly id: string;
  readonly source: string;
  readonly target: string;
  readonly onPath: boolean;
  /** It leads to a card that is being answered. */
  readonly isRunning: boolean;
}

/** The path comes last, so that it lies on top where lines run together. */
export const buildBoardEdges = ({ cards, pathIds }: BoardCards): readonly BoardEdge[] =>
  [...cards.values()]
    .flatMap(({ id: target, parentId: source, status }): BoardEdge | [] => {
      if (source === null || !cards.has(source)) return [];
      const onPath = pathIds.has(source) && pathIds.has(target);
      return { id: `${source}->${target}`, source, target, onPath, isRunning: status === "streaming" };
    })
    .sort((one, other) => Number(one.onPath) - Number(other.onPath));
