/*
 * Checks how raw catalogs are read, and how their items are filtered, sorted and put into words.
 * The readers drop entries that no message could carry, the list merges the rest with the two
 * built-in browsers, and the last table covers what a row shows.
 */
import { expect, test } from "vitest";
import { codexReferenceKinds } from "#engine/remote/commands/envelope.ts";
import {
  listReferences,
  readClaudeReferences,
  readCodexReferences,
  referenceDetail,
  referenceName,
} from "./reference-items.ts";

const usual = { kinds: codexReferenceKinds, tab: "all", query: "" } as const;
const file = (name: string) => ({ kind: "file", name, path: `/home/${name}` }) as const;
const skill = { kind: "skill", name: "report", path: "skill://report", description: "Writes about the Tide" } as const;

test("files are listed as their computer found them, all else by name and description, and never too many", () => {
  const names = (filter: object) =>
    listReferences([skill, file("b.md"), file("a.md")], { ...usual, ...filter }).map(({ name }) => name);
  expect(names({})).toEqual(["a.md", "b.md", "report", "Chrome", "Edge"]);
  // "tide" stands only in the skill's description. Files stay whatever the query is, while both
  // browsers drop out for lack of a match.
  expect(names({ query: "tide" })).toEqual(["a.md", "b.md", "report"]);
  expect(names({ query: "edge", tab: "browser" })).toEqual(["Edge"]);
  expect(names({ kinds: ["file", "skill"] })).toEqual(["a.md", "b.md", "report"]);
  expect(
    listReferences(
      Array.from({ length: 200 }, (_, index) => file(`${index}`)),
      usual,
    ),
  ).toHaveLength(160);
});

test("of what a computer offers only that remains which a message can take along", () => {
  const items = [skill, { ...skill, kind: "spell" }, { ...skill, name: "" }, { ...skill, path: "a\0b" }, null];
  expect(readCodexReferences({ items, warnings: ["Apps", 1] })).toEqual({ items: [skill], warnings: ["Apps"] });
  // This path has 8,000 characters and the long name below has 4,000. Each passes for one engine
  // and fails for the other, which shows that the limits belong to the engine.
  const deep = { ...skill, path: "a/".repeat(4_000) };
  const wordy = { ...skill, name: "a".repeat(4_000) };
  expect(readCodexReferences({ items: [deep, wordy] })?.items).toEqual([deep]);
  expect(readClaudeReferences({ items: [deep, wordy] })?.items).toEqual([wordy]);
});

test.each([
  [file("docs/plan.md"), "plan.md", "/home/docs"],
  [{ ...file("C:\\docs\\plan.md"), path: "C:\\docs\\plan.md" }, "plan.md", "C:\\docs"],
  [skill, "report", "Writes about the Tide"],
  [{ kind: "browser", name: "Edge", path: "msedge" } as const, "Edge", ""],
])("%j is shown as %j with %j", (item, name, detail) => {
  // For files and folders the name is cut at the last slash or backslash, and a description goes
  // before the folder.
  expect([referenceName(item), referenceDetail(item)]).toEqual([name, detail]);
});
