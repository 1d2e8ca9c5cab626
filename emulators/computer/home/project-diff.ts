/*
 * Compares the files below a directory with those of the untouched demo folder. Both sides are
 * read whole into maps by relative path, and each path found in either is diffed on its own.
 * Unchanged files drop out, and the rest come in sorted order with numbered lines.
 */
import { posix } from "node:path";
import { structuredPatch } from "diff";
import { HomeFolder } from "./home-folder.ts";

const mostFiles = 100;

/** What was changed below a directory since the home folder was new, as the phone's diff viewer reads it. */
export const diffProject = async (home: HomeFolder, directory: string) => {
  const [before, now] = await Promise.all([filesIn(await HomeFolder.untouched(), directory), filesIn(home, directory)]);
  const paths = [...new Set([...before.keys(), ...now.keys()])].toSorted();
  const files = paths.flatMap((path) => diffFile(path, before.get(path), now.get(path)) ?? []);
  // The total is counted before the cut: with 130 changed files it says 130, beside 100 entries.
  return { totalFiles: files.length, files: files.slice(0, mostFiles) };
};

const filesIn = async (home: HomeFolder, directory: string): Promise<ReadonlyMap<string, Buffer>> => {
  // A directory that is missing on one side counts as empty there, so a new project shows all its
  // files as added.
  const entries = await home.listAll(directory).catch(() => []);
  const files = entries.filter(({ isFolder }) => !isFolder);
  return new Map(
    await Promise.all(files.map(async ({ name }) => [name, await home.read(posix.join(directory, name))] as const)),
  );
};

const diffFile = (path: string, before: Buffer | undefined, now: Buffer | undefined) => {
  if (before && now?.equals(before)) return null;
  // An empty file is still a Buffer and thus truthy, so only a missing one gives "?" or "D".
  const status = !before ? "?" : now ? "M" : "D";
  // A zero byte on either side marks the file as binary, and no lines are compared.
  if (before?.includes(0) || now?.includes(0)) {
    return { path, status, additions: 0, deletions: 0, binary: true, hunks: [] };
  }
  const hunks = structuredPatch(path, path, String(before ?? ""), String(now ?? "")).hunks.map(
    ({ oldStart, newStart, lines }) => ({ oldStart, newStart, lines: numberLines(lines, oldStart, newStart) }),
  );
  const count = (kind: string): number =>
    hunks.flatMap(({ lines }) => lines).filter((line) => line.kind === kind).length;
  return { path, status, additions: count("add"), deletions: count("delete"), hunks };
};

const kinds = new Map([
  ["+", "add"],
  ["-", "delete"],
  ["\\", "note"],
]);

/**
 * Deleted lines advance only the old count, added ones only the new, context both and notes
 * neither. From 5 and 5, the lines " a", "-b", "+c", " d" get 5/5, old 6, new 6 and 7/7.
 */
const numberLines = (lines: readonly string[], oldStart: number, newStart: number) => {
  let oldLine = oldStart;
  let newLine = newStart;
  return lines.map((line) => {
    const kind = kinds.get(line.charAt(0)) ?? "context";
    return {
      kind,
      ...(["delete", "context"].includes(kind) && { oldLine: oldLine++ }),
      ...(["add", "context"].includes(kind) && { newLine: newLine++ }),
      text: line.slice(1),
    };
  });
};
