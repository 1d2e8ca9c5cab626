import type { Card } from "#ui/store/app-state.ts";
import { highlightPathIds } from "#ui/store/card-choice.ts";

export interface TurnPath {
  /** From the earliest one that is known. */
  readonly turns: readonly Card[];
  /** It does not begin at a root. */
  readonly incomplete: boolean;
}

/** The conversation that led to a card. */
export const collectTurnPath = (cards: ReadonlyMap<string, Card>, nodeId: string): TurnPath => {
  const turns = [...highlightPathIds(cards, nodeId)].flatMap((id) => cards.get(id) ?? []).reverse();
  return { turns, incomplete: turns[0]?.parentId !== null };
};
