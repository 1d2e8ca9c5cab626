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

export const findCommand = <
  Command extends { readonly name: string; readonly aliases?: readonly string[] | undefined },
>(
  commands: readonly Command[],
  name: string,
): Command | undefined => commands.find((command) => command.name === name || command.aliases?.includes(name));
