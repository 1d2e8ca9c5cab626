import type { ClaudeCommand } from "#engine/remote/commands/claude-commands.ts";
import { readFlag, readListOf, readRecord, readText } from "#engine/shared/read-data.ts";
import { type DiffData, readDiff } from "../dialogs/diff/diff-data.ts";
import { type PanelLink, readPanelLink } from "../dialogs/panel-links.tsx";

/** What a computer answers to one of Claude Code's own commands; each command fills its own fields. */
export interface ClaudeCommandResult {
  readonly items?: readonly ClaudePanelItem[] | undefined;
  /** The models that can advise. */
  readonly choices?: readonly PanelChoice[] | undefined;
  /** Text to be edited or taken along: a memory file, a plugin's configuration, a conversation. */
  readonly content?: string | undefined;
  /** Of the memory file that `content` holds. A save that names an older one is refused. */
  readonly revision?: string | undefined;
  readonly text?: string | undefined;
  /** A sign-in to an MCP server that is under way, or has just ended. */
  readonly loginId?: string | undefined;
  readonly loginDone?: boolean | undefined;
  /** Where the user signs in. */
  readonly url?: string | undefined;
  /** Work that goes on after the answer, and whether it still does. */
  readonly operationId?: string | undefined;
  readonly running?: boolean | undefined;
  readonly approval?: PluginApproval | undefined;
  readonly diff?: DiffData | undefined;
  readonly links?: readonly PanelLink[] | undefined;
  readonly reportHtml?: string | undefined;
  readonly autoMemoryEnabled?: boolean | undefined;
}

/** A server, plugin, memory file, task, … The same id can be listed once for each scope. */
export interface ClaudePanelItem {
  readonly id: string;
  readonly title: string;
  readonly detail?: string | undefined;
  readonly status?: string | undefined;
  /** "user", "project" or "local". */
  readonly scope?: string | undefined;
  readonly repositoryUrl?: string | undefined;
}

interface PanelChoice {
  readonly value: string;
  readonly label: string;
}

/** A shell command that will run on the computer only if the user allows it. */
export interface PluginApproval {
  readonly command: string;
  readonly sha256: string;
}

const readResult = readRecord<ClaudeCommandResult>(
  {},
  {
    items: readListOf(
      readRecord<ClaudePanelItem>(
        { id: readText, title: (title) => readText(title) ?? "" },
        { detail: readText, status: readText, scope: readText, repositoryUrl: readText },
      ),
    ),
    choices: readListOf(readRecord<PanelChoice>({ value: readText, label: readText }, {})),
    content: readText,
    revision: readText,
    text: readText,
    loginId: readText,
    loginDone: readFlag,
    url: readText,
    operationId: readText,
    running: readFlag,
    approval: readRecord<PluginApproval>({ command: readText, sha256: readText }, {}),
    diff: readDiff,
    links: readListOf(readPanelLink),
    reportHtml: readText,
    autoMemoryEnabled: readFlag,
  },
);

const readAnswer = readRecord<{ readonly command?: ClaudeCommandResult | undefined }>({}, { command: readResult });

/** Undefined when the computer knows nothing of such commands. */
export const parseClaudeAnswer = (answer: unknown): ClaudeCommandResult | undefined => readAnswer(answer)?.command;

/** An answer, and the command that brought it. */
export interface AnsweredCommand {
  readonly command: ClaudeCommand;
  readonly result: ClaudeCommandResult;
}
