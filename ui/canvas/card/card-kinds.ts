import { compactionNotices } from "#engine/language/notice-lines.ts";
import { claudeCodeProviderId, codexAgentProviderId, isAgentProvider } from "#engine/shared/identifiers.ts";
import type { Card } from "#ui/store/app-state.ts";

/** A note: nobody was asked, and its text is edited in place. */
export const isManualCard = ({ model, providerId }: Pick<Card, "model" | "providerId">): boolean =>
  model === "" && providerId === "";

export const isCodexCard = (card: Pick<Card, "providerId">): boolean => card.providerId === codexAgentProviderId;

export const isClaudeCodeCard = (card: Pick<Card, "providerId">): boolean => card.providerId === claudeCodeProviderId;

export const isAgentCard = (card: Pick<Card, "providerId">): boolean => isAgentProvider(card.providerId);

/** A turn in which an agent did nothing but shorten its context. */
export const isCompactionNotice = (
  card: Pick<Card, "providerId" | "status" | "userMessage" | "assistantMessage">,
): boolean =>
  isAgentCard(card) &&
  card.status === "done" &&
  (/^\s*\/compact(?:\s|$)/.test(card.userMessage) || compactedNotices.includes(card.assistantMessage.trim()));

const compactedNotices: readonly string[] = Object.values(compactionNotices.compacted);
