import type { Language } from "#engine/shared/language-choice.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { assertCommandLanguage } from "./panel-labels.ts";
import { assert, isOneOf, isPlainText } from "./value-checks.ts";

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

/** Those that the composer's menu has. The others belong to buttons. */
export const offeredCodexPanels = codexPanelCommands.filter((name) => name !== "stop" && name !== "voice");
export type OfferedCodexCommand =
  (typeof offeredCodexPanels)[number] | "help" | "init" | "review" | "compact" | "status";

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

/** A copy with the known fields alone. */
export const validateCommandPanelRequest = (value: unknown): CommandPanelRequest => {
  assert(isPlainObject(value), "Invalid command panel request");
  const { language, command, action, content, includeLogs } = value;
  assertCommandLanguage(language);
  assert(isOneOf(codexPanelCommands, command), "Unsupported command panel");
  assert(action === undefined || isOneOf(panelActions, action), "Invalid command action");
  const [target, canvasId, nodeId, revision, workingDirectoryId] = [
    value.target,
    value.canvasId,
    value.nodeId,
    value.revision,
    value.workingDirectoryId,
  ].map(panelTarget);
  assert(content === undefined || isPlainText(content, 16_000), "Invalid feedback text");
  assert(includeLogs === undefined || typeof includeLogs === "boolean", "Invalid logs option");
  return {
    language,
    content,
    includeLogs,
    revision,
    workingDirectoryId,
    command,
    action: action ?? "read",
    target,
    canvasId,
    nodeId,
  };
};

const panelTarget = (value: unknown): string | undefined => {
  if (value === undefined) return undefined;
  assert(isPlainText(value, 512) && value, "Invalid command target");
  return value;
};

/** What the merging of two answers needs of a panel. */
interface PanelItems {
  /** Only what has changed is listed. */
  readonly partialItems?: boolean | undefined;
  readonly items: readonly { readonly id: string; readonly links?: unknown }[];
}

/** The panel after a refresh: new items first, then the former ones in their places, each as it is now. */
export const mergePanelItems = <Panel extends PanelItems>(previous: Panel | null | undefined, next: Panel): Panel => {
  if (!next.partialItems || !previous) return next;
  const formerIds = new Set(previous.items.map(({ id }) => id));
  const changed = new Map(next.items.map((item) => [item.id, item]));
  const refresh = (former: PanelItems["items"][number]): PanelItems["items"][number] => {
    const update = changed.get(former.id);
    if (!update) return former;
    return update.links ? update : { ...update, links: former.links };
  };
  return {
    ...next,
    items: [...next.items.filter(({ id }) => !formerIds.has(id)), ...previous.items.map(refresh)],
  };
};
