/*
 * Lists a folder by deriving its subfolders from the paths of the files below it, as the reader
 * gives file paths only. Each path adds its ancestors within the depth and, if near enough,
 * itself.
 */
import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import { yieldToPage } from "#engine/shared/async.ts";
import { createError } from "#engine/shared/failures.ts";
import { integerArgument, isWithin, normalizeRelativePath } from "./tool-arguments.ts";
import type { ToolCall } from "./tool-call.ts";

interface CodebaseListResult {
  readonly workspace: string;
  readonly path: string;
  readonly entries: readonly string[];
  readonly truncated: boolean;
}

const maxListEntries = 500;
/**
 * After this many paths the page gets a turn, and a stopped answer is noticed.
 */
const pathsAtOnce = 128;

/** Folders and files below a folder, each line beginning with which it is. */
export const listFiles = async ({ workspace, given, reader, checkWanted }: ToolCall): Promise<CodebaseListResult> => {
  const base = normalizeRelativePath(given.path);
  const depth = integerArgument(given, "depth", { most: 4, otherwise: 2 });
  const all = await reader.pathsForWorkspace(workspace.id);
  const paths = all.filter((path) => isWithin(path, base));
  if (paths.length === 0) throw createError(codebaseFailures.pathUnknown);
  // A path equal to the base is a file, which cannot be listed as a folder.
  if (base && paths[0] === base) throw createError(codebaseFailures.notFolder);
  // Files in one folder repeat its entry, and the set keeps the first.
  const entries = new Set<string>();
  const top = base ? base.split("/").length : 0;
  for (const [index, path] of paths.entries()) {
    if (index % pathsAtOnce === 0) {
      await yieldToPage();
      checkWanted();
    }
    const segments = path.split("/");
    // Levels count segments from the root. With base "src" and depth 1, "src/lib/a.c" gives only
    // level 2, "dir  src/lib".
    for (let level = top + 1; level <= Math.min(segments.length, top + depth); level += 1) {
      if (entries.size === maxListEntries) break;
      entries.add(`${level < segments.length ? "dir " : "file"} ${segments.slice(0, level).join("/")}`);
    }
    // The break above leaves only the loop over levels.
    if (entries.size === maxListEntries) break;
  }
  return {
    workspace: workspace.name,
    path: base || ".",
    entries: [...entries],
    truncated: entries.size === maxListEntries,
  };
};
