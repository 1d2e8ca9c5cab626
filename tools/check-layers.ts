/*
 * Checks the imports of source files against the order of `rooms` and the patterns of
 * `purePlaces`, and looks for circles. A regular expression picks the imports out of the text;
 * each is resolved to a path from the root and judged by it. Those that lead to a file in the map
 * also become edges of two graphs, one of files and one of neighbouring folders, which are
 * searched after all files have been read.
 */
import { globSync, readFileSync } from "node:fs";
import { dirname, join, matchesGlob } from "node:path/posix";
import { purePlaces, rooms } from "./rooms.ts";

interface Import {
  readonly specifier: string;
  readonly typeOnly: boolean;
  readonly line: number;
}

/** Everything that breaks the rules on imports, one line each. `files` maps paths from the root to their text. */
export const layerFaults = (files: ReadonlyMap<string, string>): readonly string[] => {
  const faults: string[] = [];
  const graph = new Map<string, string[]>();
  const folders = new Map<string, Set<string>>();
  for (const [file, text] of files) {
    const targets: string[] = [];
    for (const found of importsOf(text)) {
      const problem = importProblem(file, found);
      if (problem) faults.push(`${file}:${found.line}: ${problem}`);
      const target = resolveImport(file, found.specifier);
      // The import has been judged by now; only an edge needs a file that is in the map, so
      // packages and unlisted paths end here.
      if (!target || !files.has(target)) continue;
      targets.push(target);
      // Tests are left out of the folder graph, so what a test borrows from the folder next door
      // closes no circle there. In the file graph they still count.
      const neighbours = isTest(file) ? null : neighbouringFolders(file, target);
      if (neighbours) folders.set(neighbours[0], (folders.get(neighbours[0]) ?? new Set()).add(neighbours[1]));
    }
    graph.set(file, targets);
  }
  return [...faults, ...circles(graph), ...circles(folders)];
};

/** Where the ways to the two files part, if both lead on through a folder. */
const neighbouringFolders = (file: string, target: string): readonly [string, string] | null => {
  const [from, to] = [file.split("/"), target.split("/")];
  // "ui/canvas/card/a.ts" and "ui/canvas/board/b.ts" first differ at index 2, so the depth is 3
  // and the pair is "ui/canvas/card" and "ui/canvas/board". A file right in "ui/canvas" has only
  // three parts and gives null, as does a file that imports itself, with depth 0.
  const depth = from.findIndex((name, index) => name !== to[index]) + 1;
  const areFolders = depth > 0 && depth < from.length && depth < to.length;
  return areFolders ? [from.slice(0, depth).join("/"), to.slice(0, depth).join("/")] : null;
};

/**
 * Group 1 is the word `type`, group 2 the specifier of a static import or export, group 3 that of
 * an `import()` with a literal. What stands before `from` may hold no quote and no semicolon, so a
 * match can't run across a string or a finished statement.
 */
const importPattern =
  /(?:^|[;\n])[ \t]*(?:import|export)\s+(type\s)?(?:[^"';]*?\sfrom\s*)?["']([^"'\n]+)["']|\bimport\(\s*["']([^"'\n]+)["']\s*\)/g;

/**
 * The line is counted up to the end of the match, so an import spread over several lines is
 * reported where its specifier stands.
 */
const importsOf = (text: string): readonly Import[] =>
  [...text.matchAll(importPattern)].map((match) => ({
    specifier: match[2] ?? match[3] ?? "",
    typeOnly: match[1] !== undefined,
    line: text.slice(0, match.index + match[0].length).split("\n").length,
  }));

const roomOf = (path: string): string => path.split("/").slice(0, 2).join("/");

const isTest = (file: string): boolean => /\.test\.tsx?$|\/testing\//.test(file);

/**
 * A path from the root starts with "#", and a relative one is joined to the folder of the
 * importing file. Null stands for a package.
 */
const resolveImport = (file: string, specifier: string): string | null => {
  if (specifier.startsWith("#")) return specifier.slice(1);
  return specifier.startsWith(".") ? join(dirname(file), specifier) : null;
};

/**
 * The first rule broken gives the message, and null means that the import may stay. How a path is
 * written is checked for tests as well; the order of the layers and the limits on values are not.
 */
const importProblem = (file: string, { specifier, typeOnly }: Import): string | null => {
  const from = roomOf(file);
  const target = resolveImport(file, specifier);
  if (target === null) {
    const bridge = /^@(?:capacitor|capacitor-community|aparajita)\//.test(specifier);
    return bridge && from !== "engine/platform" && !isTest(file)
      ? `only engine/platform imports the bridge, not "${specifier}"`
      : null;
  }
  const to = roomOf(target);
  if (specifier.startsWith(".") && to !== from) return `"${specifier}" leaves the room: write "#${target}"`;
  if (specifier.startsWith("#") && to === from) return `"${specifier}" stays in the room: write a relative path`;
  if (isTest(file)) return null;
  const layer = rooms.indexOf(from as (typeof rooms)[number]);
  const targetLayer = rooms.indexOf(to as (typeof rooms)[number]);
  if (layer < 0)
    return file === "page/main.ts" || from !== "page" || to === "engine/shared"
      ? null
      : `page scripts import only engine/shared`;
  if (targetLayer < 0) return `"${specifier}" is no room of the app`;
  if (targetLayer > layer) return `${from} is lower than ${to}`;
  // From here on the target is in the same layer or a lower one, where types are free to all and
  // pure files give values too.
  if (typeOnly || isPure(target)) return null;
  if (from.startsWith("ui/") && to.startsWith("engine/")) return `the interface takes only types from ${target}`;
  // This also holds inside one room: "engine/store/records/a.ts" can't take a value from
  // "engine/store/repository/b.ts".
  return isPure(file) ? `what is pure takes only types from ${target}` : null;
};

const isPure = (file: string): boolean => purePlaces.some((pattern) => matchesGlob(file, pattern));

/** Each circle once, named by the path that closes it. */
const circles = (graph: ReadonlyMap<string, Iterable<string>>): readonly string[] => {
  const faults: string[] = [];
  const finished = new Set<string>();
  const path: string[] = [];
  const visit = (file: string): void => {
    const start = path.indexOf(file);
    if (start >= 0) {
      // The slice drops the way that led to the circle: with a, b, c on the path and c importing
      // b, the message names b → c → b.
      faults.push(`imports in a circle: ${[...path.slice(start), file].join(" → ")}`);
      return;
    }
    // Without this, a file reached by several ways would be walked again and its circles reported
    // again.
    if (finished.has(file)) return;
    path.push(file);
    for (const target of graph.get(file) ?? []) visit(target);
    path.pop();
    finished.add(file);
  };
  for (const file of graph.keys()) visit(file);
  return faults;
};

// True only when Node.js was started with this file, so the tests can import `layerFaults` without
// a scan of the disk.
if (import.meta.main) {
  const files = globSync("{page,engine,ui,emulators}/**/*.{ts,tsx}").map(
    (file) => [file, readFileSync(file, "utf8")] as const,
  );
  const faults = layerFaults(new Map(files));
  for (const fault of faults) console.error(fault);
  if (faults.length > 0) process.exit(1);
}
