import type { Language } from "#engine/shared/language-choice.ts";

/** Codex's own commands that answer with a panel instead of a turn. */
export const codexPanelCommands = [
  "mcp",
  "usage",
  "ps",
  "stop",
  "experimental",
  "debug-config",
  "plugins",
  "hooks",
  "memories",
  "personality",
  "diff",
  "import",
  "feedback",
  "voice",
] as const;
export type CodexPanelCommand = (typeof codexPanelCommands)[number];

export const panelActions = [
  "read",
  "reload",
  "login",
  "stop",
  "enable",
  "disable",
  "install",
  "uninstall",
  "trust",
  "select",
  "redeem",
  "import",
  "send",
] as const;
export type PanelAction = (typeof panelActions)[number];

export interface CommandPanelRequest {
  readonly command: CodexPanelCommand;
  /** "read" when absent. */
  readonly action?: PanelAction | undefined;
  /** The item that the action is for. */
  readonly target?: string | undefined;
  readonly revision?: string | undefined;
  /** What the user wrote, or the phone's offer of a voice connection. */
  readonly content?: string | undefined;
  readonly includeLogs?: boolean | undefined;
  readonly language?: Language | undefined;
  // Where it runs. On its way to a computer a request must not name these: the command around it does.
  readonly canvasId?: string | undefined;
  readonly nodeId?: string | undefined;
  readonly workingDirectoryId?: string | undefined;
}
