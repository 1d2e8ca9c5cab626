import { parseSlashCommand } from "#ui/agent/slash/slash-parse.ts";
import type { NextMessage } from "./claude-store.ts";

/** The text with the command that was chosen for it, unless it was typed in front already. */
export const contentOf = (text: string, { command }: Pick<NextMessage, "command">): string =>
  command === null || parseSlashCommand(text)?.name === command ? text : `/${command} ${text.trim()}`;
