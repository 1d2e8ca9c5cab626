import { compactionNotices } from "#engine/language/notice-lines.ts";
import { claudeCodeProviderId, codexAgentProviderId, isAgentProvider } from "#engine/shared/identifiers.ts";
import type { Card } from "#ui/store/app-state.ts";

/** A note: nobody was asked, and its text is edited in place. */
export const isManualCard = ({ model, providerId }: Pick<Card, "model" | "providerId">): boolean =>
  model === "" && providerId === "";

/** What a card's agent is known by: the computer that works on it tells, and later its stored record. */
type AgentFields = Pick<Card, "providerId" | "agent">;

export const isCodexCard = ({ providerId, agent }: AgentFields): boolean =>
  agent?.type === "codex" || providerId === codexAgentProviderId;

export const isClaudeCodeCard = ({ providerId, agent }: AgentFields): boolean =>
  agent?.type === "claude-code" || providerId === claudeCodeProviderId;

export const isAgentCard = (card: AgentFields): boolean => isCodexCard(card) || isClaudeCodeCard(card);

/** The card on whose computer the files are that its texts name. Those of a model name none. */
export const fileCardId = ({ id, providerId }: Pick<Card, "id" | "providerId">): string | undefined =>
  isAgentProvider(providerId) ? id : undefined;

/** A turn in which an agent did nothing but shorten its context. */
export const isCompactionNotice = (
  card: Pick<Card, "providerId" | "status" | "userMessage" | "assistantMessage">,
): boolean =>
  isAgentProvider(card.providerId) &&
  card.status === "done" &&
  (/^\s*\/compact(?:\s|$)/.test(card.userMessage) || compactedNotices.includes(card.assistantMessage.trim()));

const compactedNotices: readonly string[] = Object.values(compactionNotices.compacted);
