/*
 * Searches the stored files of a workspace for a plain string, line by line. The reader hands over
 * one file at a time, and the callback answers true to go on or false to end the visit. Counts and
 * matches gather in variables outside the callback, which the result is made of afterwards.
 */
import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { createError } from "#engine/shared/failures.ts";
import { integerArgument, isWithin, normalizeRelativePath, splitLines, textArgument } from "./tool-arguments.ts";
import type { ToolCall } from "./tool-call.ts";

interface CodebaseSearchResult {
  readonly workspace: string;
  readonly query: string;
  readonly matches: readonly CodeMatch[];
  readonly scannedFiles: number;
  readonly scannedBytes: number;
  readonly truncated: boolean;
}

interface CodeMatch {
  readonly path: string;
  readonly line: number;
  readonly text: string;
}

const maxSearchResults = 200;
const maxSearchFiles = 5_000;
const maxSearchBytes = 64 * mebibyte;
const maxQueryLength = 500;
const maxLineLength = 500;

/** The lines in which a text occurs. */
export const searchCode = async ({
  workspace,
  given,
  reader,
  checkWanted,
}: ToolCall): Promise<CodebaseSearchResult> => {
  const query = textArgument(given.query).trim();
  if (!query) throw createError(codebaseFailures.queryMissing);
  if (query.length > maxQueryLength) throw createError(codebaseFailures.queryTooLong);
  const scope = normalizeRelativePath(given.path);
  const maxMatches = integerArgument(given, "max_results", { most: maxSearchResults, otherwise: 50 });
  // The query, the content and each line must go through the same fold, or equal text would not be
  // found.
  const fold = given.case_sensitive === true ? (text: string) => text : (text: string) => text.toLowerCase();
  const wanted = fold(query);
  const matches: CodeMatch[] = [];
  let [scannedFiles, scannedBytes, truncated] = [0, 0, false];
  await reader.visitWorkspaceFiles(workspace.id, scope, ({ path, content, size }) => {
    checkWanted();
    // A file outside the scope is passed over uncounted, which the check for zero scanned files
    // relies on.
    if (!isWithin(path, scope)) return true;
    // Tested before the file is counted, so one that would exceed the byte limit is left out whole
    // and the totals cover searched files only.
    truncated =
      scannedFiles === maxSearchFiles || scannedBytes + size > maxSearchBytes || matches.length === maxMatches;
    if (truncated) return false;
    scannedFiles += 1;
    scannedBytes += size;
    // Most files have no match, and need not be split into lines.
    if (!fold(content).includes(wanted)) return true;
    for (const [index, line] of splitLines(content).entries()) {
      if (!fold(line).includes(wanted)) continue;
      // Line numbers start at 1. The indent goes before the cut, so it takes none of the 500
      // characters.
      matches.push({ path, line: index + 1, text: line.trim().slice(0, maxLineLength) });
      truncated = matches.length === maxMatches;
      if (truncated) return false;
    }
    return true;
  });
  // No file in scope means the path names nothing, which differs from a search without matches.
  if (scannedFiles === 0) throw createError(codebaseFailures.pathUnknown);
  return { workspace: workspace.name, query, matches, scannedFiles, scannedBytes, truncated };
};
