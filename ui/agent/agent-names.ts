/*
 * Holds the name shown for each agent; `satisfies` makes the compiler demand one for every
 * `AgentEngine`.
 */
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";

export const agentNames = { codex: "Codex", "claude-code": "Claude Code" } as const satisfies Record<
  AgentEngine,
  string
>;
