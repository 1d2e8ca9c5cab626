/*
 * Finds the app's help on a command for one agent, puts it into the current language and lays it
 * over the command. The language is not read here: callers pass in the translate function.
 * Attaching relies on the lookup, which relies on the choice of entry per engine; a command
 * unknown to the tables passes through with its own texts.
 */
import type { AgentEngine } from "#engine/remote/commands/envelope.ts";
import { claudeDocsHost, codexDocsHost } from "#engine/shared/build-settings.ts";
import { ownField } from "#engine/shared/plain-data.ts";
import type { CommandTexts, DescribedCommand } from "../slash-command.ts";
import { codexCommandHelp, commandHelp, commandSummaries, type HelpEntry, type Words } from "./command-help-texts.ts";

export type Translate = (chinese: string, english: string) => string;

/** What helps to use a command, in the current language. Undefined for one that the app knows nothing of. */
export const lookupCommandHelp = (
  engine: AgentEngine,
  name: string,
  t: Translate,
): Omit<CommandTexts, "summary"> | undefined => {
  const entry = entryFor(engine, name);
  if (!entry) return undefined;
  // Usage must be read before examples, whose default uses it. For "init" this gives the usage
  // "/init" and the examples ["/init"].
  const { usage = `/${name}`, examples = [usage], note } = entry;
  // Every key is present even when its value is undefined. This matters for note, which thereby
  // overwrites an older note when the result is spread over a command.
  return {
    description: t(...entry.description),
    usage,
    details: t(...entry.details),
    examples: examples.map((example) => (typeof example === "string" ? example : t(...example))),
    note: note && t(...note),
    reference: references[engine],
  };
};

/** The command with the app's own texts, which take the place of any others. */
export const attachCommandHelp = <Command extends DescribedCommand>(
  command: Command,
  engine: AgentEngine,
  t: Translate,
): Command => {
  // Looked up apart from the help and without the engine, so both agents share the short line.
  const summary: Words | undefined = commandSummaries.get(command.name);
  // Later spreads win: first the command, then the help, then the summary. Fields the help does
  // not return, such as aliases, survive. Missing help or a missing summary spreads to nothing, so
  // the command's own values stay.
  return {
    ...command,
    ...lookupCommandHelp(engine, command.name, t),
    ...(summary && { summary: t(...summary) }),
  };
};

const entryFor = (engine: AgentEngine, name: string): HelpEntry | undefined => {
  const entry = ownField<HelpEntry>(commandHelp, name);
  // Claude Code takes the shared entry as it is. Its codex part may still be attached, but the
  // lookup does not read it.
  if (engine === "claude-code") return entry;
  // Codex's own entry is used whole, without anything from the shared one. Failing that, the codex
  // fields replace those of the shared entry: for "compact" the usage "/compact [instructions]"
  // becomes "/compact", while the description is kept. If neither table has the name, the result
  // is undefined.
  return ownField<HelpEntry>(codexCommandHelp, name) ?? (entry && { ...entry, ...entry.codex });
};

/**
 * The satisfies check demands an address for each engine, so adding an engine without one fails
 * type checking.
 */
const references = {
  "claude-code": `https://${claudeDocsHost}/docs/en/commands`,
  codex: `https://${codexDocsHost}/docs/developer-commands#built-in-slash-commands`,
} as const satisfies Record<AgentEngine, string>;
