import type { Language } from "#engine/shared/language-choice.ts";

/** A slash command of Claude Code that runs on the computer without a turn. */
export interface ClaudeCommand {
  readonly name: string;
  /** "list" when absent. */
  readonly action?: string | undefined;
  /** The server, plugin, marketplace, task, style or value that the action is for. */
  readonly target?: string | undefined;
  readonly content?: string | undefined;
  readonly revision?: string | undefined;
  readonly scope?: "user" | "project" | "local" | undefined;
  /** The digest of a shell command that the computer wanted approved before it installs or updates a plugin. */
  readonly acceptCommand?: string | undefined;
  readonly language?: Language | undefined;
}

export const claudeBrowseKinds = [
  "command",
  "sessions",
  "session",
  "mentions",
  "context",
  "mcp",
  "usage",
  "cost",
  "plugin",
] as const;

/** A question to the Claude Code side of a computer. */
export interface ClaudeBrowseRequest {
  readonly kind: (typeof claudeBrowseKinds)[number];
  readonly sessionId?: string | undefined;
  readonly directory?: string | undefined;
  readonly workingDirectoryId?: string | undefined;
  readonly canvasId?: string | undefined;
  readonly nodeId?: string | undefined;
  readonly query?: string | undefined;
  /** For "context" only. */
  readonly all?: boolean | undefined;
  readonly offset?: number | undefined;
  /** For "command", and needed there. */
  readonly command?: ClaudeCommand | undefined;
}
