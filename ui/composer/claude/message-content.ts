import { parseSlashCommand } from "#ui/agent/slash/slash-parse.ts";
import type { NextMessage } from "./claude-store.ts";

/** The text with the command that was chosen for it, unless it was typed in front already. */
export const contentOf = (text: string, { command }: Pick<NextMessage, "command">): string =>
  command === null || parseSlashCommand(text)?.name === command ? text : `/${command} ${text.trim()}`;

/** The other way round: typed in front, a batch would be refused. */
export const messageOfContent = (content: string): Pick<NextMessage, "command"> & { readonly text: string } => {
  const typed = parseSlashCommand(content);
  const command = typed?.name === "batch" || typed?.name === "loop" ? typed.name : null;
  return command && typed ? { text: typed.args, command } : { text: content, command: null };
};
