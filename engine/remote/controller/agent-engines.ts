import { claudeCodeProviderId, codexAgentProviderId } from "#engine/shared/identifiers.ts";
import type { AgentEngine } from "../commands/envelope.ts";

const providerIds = { codex: codexAgentProviderId, "claude-code": claudeCodeProviderId } as const;

/** The agent that works on cards of this provider; undefined for a model's. */
export const engineOf = (providerId: string): AgentEngine | undefined =>
  providerId === codexAgentProviderId ? "codex" : providerId === claudeCodeProviderId ? "claude-code" : undefined;

export const providerOf = (engine: AgentEngine = "codex"): string => providerIds[engine];
