import type { Card } from "#ui/store/app-state.ts";
import { isClaudeCodeCard } from "../../card/card-kinds.ts";

/** Whether a card's reasoning is unfolded, and what decides whether it may still unfold by itself. */
export interface ReasoningFold {
  readonly open: boolean;
  readonly userToggled: boolean;
  readonly hadReasoning: boolean;
}

/** By card id. The panel keeps it, since a block is built anew whenever its page of turns comes back. */
export type ReasoningMemory = Map<string, ReasoningFold>;

export interface ReasoningState {
  readonly isStreaming: boolean;
  readonly isClaudeCode: boolean;
  readonly hasText: boolean;
}

export const firstFold = ({ isStreaming, isClaudeCode, hasText }: ReasoningState): ReasoningFold => ({
  open: isStreaming || (isClaudeCode && !hasText),
  userToggled: false,
  hadReasoning: hasText,
});

/** The first words of a running card's reasoning unfold it, unless the reader has decided. */
export const foldAfter = (fold: ReasoningFold, { isStreaming, hasText }: ReasoningState): ReasoningFold =>
  hasText && !fold.hadReasoning
    ? { ...fold, open: fold.open || (isStreaming && !fold.userToggled), hadReasoning: true }
    : fold;

export const toggledFold = (fold: ReasoningFold): ReasoningFold => ({ ...fold, open: !fold.open, userToggled: true });

export const shownReasoning = (card: Pick<Card, "providerId" | "reasoningMessage"> | undefined): string =>
  card && isClaudeCodeCard(card) ? cleanClaudeReasoning(card.reasoningMessage) : (card?.reasoningMessage ?? "");

/** That agent leaves lines such as "[thinking_delta]" between its thoughts. */
const cleanClaudeReasoning = (text: string): string =>
  text
    .replace(/^[ \t]*\[[\w.:-]+\][ \t]*$/gm, "")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
