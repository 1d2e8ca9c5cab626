/*
 * Collects what a message can refer to: matching files and folders below a directory, followed by
 * a fixed set of a skill, an app, a tool and a browser. The query narrows only the files and
 * folders.
 */
import { posix } from "node:path";
import type { CodexReference } from "#engine/remote/commands/envelope.ts";
import type { HomeFolder } from "../home/home-folder.ts";

interface ListedReference extends CodexReference {
  readonly description?: string;
}

const mostFiles = 50;

/** Files and folders below the directory that match, and whatever else the agent knows. */
export const findReferences = async (
  home: HomeFolder,
  { directory, query, isOdd }: { readonly directory: string; readonly query: string; readonly isOdd: boolean },
): Promise<{ readonly items: readonly ListedReference[]; readonly warnings: readonly string[] }> => {
  // Upper and lower case count as equal, and an empty query matches every name.
  const files = (await home.listAll(directory))
    .filter(({ name }) => name.toLowerCase().includes(query.toLowerCase()))
    .map(
      ({ name, isFolder }) =>
        ({ kind: isFolder ? "directory" : "file", name, path: posix.join(directory, name) }) as const,
    );
  // The limit applies to files and folders alone: 80 matches give 50 of them plus the four fixed
  // entries, 54 in all.
  return {
    items: [...files.slice(0, mostFiles), ...otherReferences],
    warnings: isOdd ? ["MCP: tide-gauge", "Skills"] : [],
  };
};

const otherReferences: readonly ListedReference[] = [
  {
    kind: "skill",
    name: "tide-report",
    path: "skill://tide-report",
    description: "Writes a report on the tide (emulated)",
  },
  { kind: "app", name: "Harbour log", path: "app://harbour-log", description: "An emulated app" },
  { kind: "tool", name: "tide-gauge/read", path: "mcp://tide-gauge/read", description: "An emulated tool" },
  { kind: "browser", name: "Chrome", path: "chrome" },
];
