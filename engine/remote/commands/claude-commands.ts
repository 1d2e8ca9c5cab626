import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { failureText } from "#engine/shared/failures.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import { claudePanelActions } from "./claude-command-kinds.ts";
import { assertCommandLanguage } from "./panel-labels.ts";
import { assert, isOneOf, isPlainText, isWholeNumber } from "./value-checks.ts";

/** A slash command of Claude Code that runs on the computer without a turn. */
export interface ClaudeCommand {
  readonly name: string;
  /** "list" when absent. */
  readonly action?: string | undefined;
  /** The server, plugin, marketplace, task, style or value that the action is for. */
  readonly target?: string | undefined;
  readonly content?: string | undefined;
  readonly revision?: string | undefined;
  readonly scope?: (typeof commandScopes)[number] | undefined;
  /** The digest of a shell command that the computer wanted approved before it installs or updates a plugin. */
  readonly acceptCommand?: string | undefined;
  readonly language?: Language | undefined;
}

const commandScopes = ["user", "project", "local"] as const;

/** Asks a computer for all the commands it has. */
const catalogCommand = "catalog";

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

export function validateClaudeCommand(value: unknown): asserts value is ClaudeCommand {
  const command = isPlainObject(value) ? value : {};
  const { name, language, acceptCommand, scope } = command;
  const actions = name === catalogCommand ? ["list"] : typeof name === "string" ? claudePanelActions(name) : undefined;
  assert(actions, "Unsupported Claude command");
  assertCommandLanguage(language);
  assert(acceptCommand === undefined || isConfirmation(command), "Invalid plugin command confirmation");
  assert(scope === undefined || isOneOf(commandScopes, scope), failureText(remoteFailures.scopeInvalid));
  for (const field of ["action", "target", "content", "revision"] as const) {
    const longest = field === "content" ? 100_000 : 4_096;
    assert(command[field] === undefined || isPlainText(command[field], longest), "Invalid command field");
  }
  assert(isOneOf(actions, command.action ?? "list"), failureText(remoteFailures.commandActionUnknown));
}

const isConfirmation = ({ name, action, acceptCommand }: Readonly<Record<string, unknown>>): boolean =>
  name === "plugin" &&
  isOneOf(["install", "update"], action) &&
  typeof acceptCommand === "string" &&
  /^[0-9a-f]{64}$/.test(acceptCommand);

const contextKinds: readonly ClaudeBrowseRequest["kind"][] = ["command", "context", "mcp", "usage", "cost", "plugin"];

/** Returns the request itself, with whatever else it carries. */
export const validateClaudeBrowseRequest = (value: unknown): ClaudeBrowseRequest => {
  assertBrowseRequest(value);
  return value;
};

function assertBrowseRequest(value: unknown): asserts value is ClaudeBrowseRequest {
  assert(isPlainObject(value) && isOneOf(claudeBrowseKinds, value.kind), "Invalid Claude browser request");
  const { kind, sessionId, all, nodeId, offset, command } = value;
  const isSession = typeof sessionId === "string" && /^[0-9a-f-]{36}$/i.test(sessionId);
  assert(isSession || (kind !== "session" && sessionId === undefined), "Invalid session identifier");
  for (const field of ["directory", "workingDirectoryId", "canvasId", "nodeId", "query"] as const) {
    assert(value[field] === undefined || isPlainText(value[field], 4_096), "Invalid Claude browser field");
  }
  assert(all === undefined || (kind === "context" && typeof all === "boolean"), "Invalid context option");
  assert(nodeId === undefined || isOneOf<unknown>(contextKinds, kind), "Invalid context node");
  assert(offset === undefined || isWholeNumber(offset), "Invalid page offset");
  if (kind === "command") validateClaudeCommand(command);
  else assert(command === undefined, "Unexpected command");
}
