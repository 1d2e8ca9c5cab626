/** Claude Code's own commands that the app knows, in the order of the menu. */
export const claudeNativeCommands = [
  "compact",
  "context",
  "mcp",
  "usage",
  "doctor",
  "init",
  "code-review",
  "security-review",
  "simplify",
  "debug",
  "claude-api",
  "plugin",
] as const;
