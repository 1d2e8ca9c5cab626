/** A text that a command of an agent begins, such as "/review main". */
export interface ParsedCommand {
  /** In lower case. */
  readonly name: string;
  /** What stands behind it, also on further lines. */
  readonly args: string;
}

/** Names may have the name of a plugin before a colon. Null for a plain text. */
export const parseSlashCommand = (text: string): ParsedCommand | null => {
  const [, name, args = ""] = /^\/([A-Za-z][\w:-]*)(?:\s+(.*))?$/s.exec(text.trim()) ?? [];
  return name === undefined ? null : { name: name.toLowerCase(), args };
};

interface Named {
  readonly name: string;
  readonly aliases?: readonly string[] | undefined;
}

/** `name` is in lower case. Those of the user's own commands need not be. */
export const findCommand = <Command extends Named>(commands: readonly Command[], name: string): Command | undefined =>
  commands.find((command) => wordsOf(command).includes(name));

/** All that a command answers to, in lower case. */
export const wordsOf = ({ name, aliases = [] }: Named): readonly string[] =>
  [name, ...aliases].map((word) => word.toLowerCase());

/** The word behind the slash, in lower case, whether or not it can be read as a command: the user's own have any name. */
export const typedWord = (text: string): string | null => /^\/(\S*)/.exec(text.trim())?.[1]?.toLowerCase() ?? null;
