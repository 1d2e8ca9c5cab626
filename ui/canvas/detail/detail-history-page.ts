/*
 * Cuts a path of turns into pages, limited by turns and by characters, and returns the bounds of
 * one. Pages fill from the oldest turn, so a turn added at the end moves no earlier boundary.
 */
import type { Card } from "#ui/store/app-state.ts";

export type TurnTexts = Pick<Card, "userMessage" | "assistantMessage" | "reasoningMessage">;

/** The turns from `start` up to, and without, `end`. */
export interface HistoryPage {
  readonly start: number;
  readonly end: number;
  readonly index: number;
  readonly pageCount: number;
}

const maxPageTurns = 8;
const maxPageCharacters = 24_000;

/** One page of the earlier turns; without an index, or with one beyond them, the newest. */
export const detailHistoryPage = (turns: readonly TurnTexts[], wantedIndex: number | null): HistoryPage => {
  const starts = pageStarts(turns);
  const lastIndex = Math.max(0, starts.length - 1);
  const index = Math.min(wantedIndex ?? lastIndex, lastIndex);
  // Without turns there are no starts: `start`, `end` and `pageCount` are all 0.
  return { start: starts[index] ?? 0, end: starts[index + 1] ?? turns.length, index, pageCount: starts.length };
};

const pageStarts = (turns: readonly TurnTexts[]): readonly number[] => {
  const starts: number[] = [];
  let characters = 0;
  for (const [position, { userMessage, assistantMessage, reasoningMessage }] of turns.entries()) {
    const length = userMessage.length + assistantMessage.length + reasoningMessage.length;
    const start = starts.at(-1);
    // A turn is never split, so one of 30_000 characters gets a page to itself. Two of 12_000 fill
    // a page exactly, and a third opens the next.
    if (start === undefined || position - start === maxPageTurns || characters + length > maxPageCharacters) {
      starts.push(position);
      characters = 0;
    }
    characters += length;
  }
  return starts;
};
