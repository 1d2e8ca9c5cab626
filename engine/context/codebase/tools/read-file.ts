/*
 * Reads a range of lines from one stored file and numbers them for the model. The range is settled
 * first, from the arguments and the file's line count, then the text is cut out and shortened if
 * it is too long.
 */
import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import { integerArgument, normalizeRelativePath, splitLines } from "./tool-arguments.ts";
import type { ToolCall } from "./tool-call.ts";

interface CodebaseReadResult {
  readonly workspace: string;
  readonly path: string;
  readonly startLine: number;
  readonly endLine: number;
  readonly totalLines: number;
  readonly content: string;
  readonly truncated: boolean;
}

const maxReadLines = 400;
const usualReadLines = 200;
const maxReadChars = 65_536;

/** Some lines of a file, each with its number. */
export const readFile = async ({ workspace, given, reader, checkWanted }: ToolCall): Promise<CodebaseReadResult> => {
  const path = normalizeRelativePath(given.path);
  if (!path) throw createError(codebaseFailures.pathMissing);
  const file = await reader.fileOf(workspace.id, path);
  checkWanted();
  if (!file) throw createError(codebaseFailures.fileUnknown);
  const { lineCount: totalLines } = file;
  const startLine = integerArgument(given, "start_line", { most: totalLines, otherwise: 1 });
  // An end before the start is out of range, since startLine is the least value.
  const askedEnd = integerArgument(given, "end_line", {
    least: startLine,
    most: totalLines,
    otherwise: Math.min(totalLines, startLine + usualReadLines - 1),
  });
  // The range includes both ends, hence the minus one: 1 to 1,000 is cut to 1 to 400.
  const endLine = Math.min(askedEnd, startLine + maxReadLines - 1);
  // The last number is the longest, so its width lines up all the others.
  const width = String(endLine).length;
  const content = splitLines(file.content)
    .slice(startLine - 1, endLine)
    .map((line, index) => `${String(startLine + index).padStart(width)} | ${line}`)
    .join("\n");
  // endLine follows the line limit only. When the character limit cuts the content, the text stops
  // earlier and truncated tells of it.
  return {
    workspace: workspace.name,
    path,
    startLine,
    endLine,
    totalLines,
    content: content.slice(0, maxReadChars),
    truncated: endLine < askedEnd || content.length > maxReadChars,
  };
};
