import { findCommand, parseSlashCommand, wordsOf } from "./slash-parse.ts";

/** A command that the composer of an agent offers. */
export type SlashCommand = MessageCommand | AppCommand;

/** The agent understands it by itself: what is typed goes out as an ordinary message. */
interface MessageCommand extends DescribedCommand {
  readonly isMessage: true;
}

interface AppCommand extends DescribedCommand {
  readonly isMessage?: undefined;
  /** Picking it in the menu runs it at once. */
  readonly openOnSelect?: boolean;
  /**
   * Returns false when it was not carried out, or the text to tell of it, now or later. What it throws is shown below the
   * draft, which then stays as it is.
   */
  readonly run: (args: string) => unknown;
}

export interface DescribedCommand extends Partial<CommandTexts> {
  /** Without the slash. In lower case, except where the user has named it. */
  readonly name: string;
  readonly aliases?: readonly string[] | undefined;
}

/** The app knows most commands and has texts of its own for them, see `attachCommandHelp`. */
export interface CommandTexts {
  readonly description: string;
  /** A short line for lists. */
  readonly summary: string | undefined;
  readonly usage: string;
  readonly details: string;
  readonly examples: readonly string[];
  readonly note: string | undefined;
  /** The address of the agent's own page on its commands. */
  readonly reference: string;
}

export interface CommandLists {
  readonly commands: readonly SlashCommand[];
  /** Words that are answered with the news that they are gone. */
  readonly removedCommands: readonly string[];
  /** Words that go to the agent though they are none of the commands. */
  readonly messageWords?: readonly string[];
}

/** What becomes of a draft when it is sent. */
export type CommandChoice =
  | { readonly kind: "message" }
  | { readonly kind: "removed"; readonly name: string }
  | { readonly kind: "run"; readonly run: AppCommand["run"]; readonly args: string }
  | { readonly kind: "unknown"; readonly name: string; readonly args: string };

const message: CommandChoice = { kind: "message" };

export const chooseCommand = (text: string, lists: CommandLists): CommandChoice => {
  const { commands, removedCommands, messageWords = [] } = lists;
  const typed = parseSlashCommand(text);
  if (!typed || messageWords.includes(typed.name)) return message;
  const { name, args } = typed;
  if (removedCommands.includes(name)) return { kind: "removed", name };
  const command = findCommand(commands, name);
  if (!command) return { kind: "unknown", name, args };
  return command.isMessage ? message : { kind: "run", run: command.run, args };
};

/** Those that the draft may become. With arguments it is none of them any more. */
export const matchingCommands = (text: string, commands: readonly SlashCommand[]): readonly SlashCommand[] => {
  if (!text.startsWith("/") || /[\r\n]/.test(text)) return [];
  const query = text.trim().slice(1).toLowerCase();
  return commands.filter((command) => wordsOf(command).some((word) => word.startsWith(query)));
};
