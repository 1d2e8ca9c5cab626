import { ownField } from "#engine/shared/plain-data.ts";

/**
 * What becomes of a word behind the slash in the composer of Claude Code, in the order of the menu. A list is what a
 * computer does without a turn, its default first.
 */
const claudeCommands = {
  help: "composer",
  compact: "composer",
  context: "composer",
  usage: "composer",
  mcp: ["list", "reconnect", "enable", "disable", "login", "login-status", "login-submit", "login-cancel"],
  plugin: [
    "list",
    "available",
    "details",
    "install",
    "enable",
    "disable",
    "update",
    "uninstall",
    "configure",
    "marketplace-list",
    "marketplace-add",
    "marketplace-remove",
    "marketplace-update",
  ],
  hooks: ["list"],
  memory: ["list", "read", "save", "enable", "disable"],
  diff: ["list"],
  export: ["list"],
  "output-style": ["list", "select"],
  "reload-plugins": ["list"],
  "reload-skills": ["list"],
  tasks: ["list", "output", "stop"],
  import: ["list", "apply"],
  advisor: ["list", "select"],
  autocompact: ["list", "select"],
  "usage-credits": ["list", "request"],
  design: ["list", "consent", "revoke"],
  insights: ["list", "generate", "poll", "cancel"],
  "list-agents": ["list"],
  doctor: "message",
  init: "message",
  "code-review": "message",
  "security-review": "message",
  simplify: "message",
  debug: "message",
  "claude-api": "message",
  status: "composer",
  loop: "control message",
  batch: "control",
  copy: "control",
  fast: "control",
  goal: "control",
  plan: "control",
  step: "control",
  stop: "control",
  model: "control",
  permission: "control",
  permissions: "control",
  effort: "control",
  approvals: "control",
  "allowed-tools": "control",
  recap: "removed",
  "extra-usage": "removed",
  cancel: "removed",
  mention: "removed",
  resume: "removed",
  rename: "removed",
  new: "removed",
  clear: "removed",
  reset: "removed",
  setting: "removed",
  settings: "removed",
  config: "removed",
  theme: "removed",
  agents: "removed",
  review: "removed",
  skills: "removed",
  btw: "removed",
  cost: "hidden",
  stats: "hidden",
  proactive: "hidden",
  login: "hidden",
  logout: "hidden",
  branch: "hidden",
  fork: "hidden",
  background: "hidden",
  bg: "hidden",
  "terminal-setup": "hidden",
  tui: "hidden",
  desktop: "hidden",
  app: "hidden",
  mobile: "hidden",
  ios: "hidden",
  android: "hidden",
  exit: "hidden",
  quit: "hidden",
  keybindings: "hidden",
  vim: "hidden",
  focus: "hidden",
  color: "hidden",
  statusline: "hidden",
  heapdump: "hidden",
  "workflow-launch-exec": "hidden",
  "design-consent": "hidden",
  "design-revoke": "hidden",
} as const satisfies Readonly<Record<string, Kind | readonly string[]>>;

type Kind =
  /** The composer has a way of its own with it. */
  | "composer"
  /** Claude Code understands it as an ordinary message. */
  | "message"
  /** The composers of both agents have a control in its place. Whoever types it is told that it is gone. */
  | "control"
  /** The same, but Claude Code still takes it as a message from whoever types it. */
  | "control message"
  /** Whoever types it is told that it is gone: the app does it elsewhere. */
  | "removed"
  /** Makes no sense from afar, or goes by another name here. */
  | "hidden";

type NamesOf<Value> = {
  [Name in keyof typeof claudeCommands]: (typeof claudeCommands)[Name] extends Value ? Name : never;
}[keyof typeof claudeCommands];

/** Those that a computer answers without a turn. */
export type ClaudePanelCommand = NamesOf<readonly string[]>;
/** Those that the menu has of itself. */
export type OfferedClaudeCommand = ClaudePanelCommand | NamesOf<"composer" | "message">;

const kinds: Readonly<Record<string, Kind | readonly string[]>> = claudeCommands;

/** What a computer can do for the command; undefined for one that is none of these. */
export const claudePanelActions = (name: string): readonly string[] | undefined => {
  const kind = ownField(kinds, name);
  return typeof kind === "string" ? undefined : kind;
};

const namesOf = (...wanted: readonly Kind[]): readonly string[] =>
  Object.keys(kinds).filter((name) => wanted.some((kind) => kinds[name] === kind));

const isPanelCommand = (name: string): name is ClaudePanelCommand => claudePanelActions(name) !== undefined;

export const claudePanelCommands = Object.keys(kinds).filter(isPanelCommand);
export const claudeMessageCommands = namesOf("message");
/** Typed, they go out as messages, though the menu has them not. */
export const claudeTypedCommands = namesOf("control message");
export const claudeRemovedCommands = namesOf("control", "removed");
export const codexRemovedCommands = namesOf("control", "control message");

/** A command as a computer's catalogue lists it. */
export interface ListedClaudeCommand {
  readonly name: string;
  readonly aliases?: readonly string[] | undefined;
  readonly description?: string | undefined;
  readonly argumentHint?: string | undefined;
}

/** Those of a computer's commands that the app knows nothing of, such as the user's own skills. */
export const unknownClaudeCommands = <Command extends ListedClaudeCommand>(
  commands: readonly Command[],
): readonly Command[] =>
  commands
    .filter(({ name }) => !name.startsWith("_") && !isKnown(name))
    .map((command) =>
      command.aliases ? { ...command, aliases: command.aliases.filter((alias) => !isKnown(alias)) } : command,
    );

const isKnown = (name: string): boolean => Object.hasOwn(kinds, name);
