/*
 * Checks how memory rows are reduced to their newest versions, when metadata is refused, and how a
 * keyword search splits and ranks text. Rows come from one helper whose defaults form valid
 * metadata, so each case shows just what it changes.
 */
import { expect, test } from "vitest";
import { latestMemories, memoryTextTokens, parseMemoryMeta, rankMemoriesByKeywords } from "./memory-versions.ts";
import type { Memory } from "./workspace-state.ts";

/**
 * Rows share the key "k" unless `meta` gives another; a null `meta` leaves `branchJson` null.
 */
const memory = (id: string, meta: object | null, fields: Partial<Memory> = {}): Memory => ({
  id,
  content: id,
  canvasId: "canvas",
  sourceNodeId: null,
  branchJson: meta && JSON.stringify({ format: 2, key: "k", version: 1, deleted: false, scope: "canvas", ...meta }),
  createdAt: 1,
  updatedAt: 1,
  ...fields,
});

test("all devices choose the same newest version", () => {
  // The first four compete for "k": "a" loses by version, "d" by time (4 against 5), and "b" to
  // "c" by id.
  const rows = [
    memory("a", {}),
    memory("c", { version: 2 }, { updatedAt: 5 }),
    memory("b", { version: 2 }, { updatedAt: 5 }),
    memory("d", { version: 2 }, { updatedAt: 4 }),
    memory("old form", { format: 1, key: "l" }),
    memory("bare", null),
    memory("gone", { key: "g", deleted: true }),
  ];
  const newest = ["c", "old form", "bare"];
  expect(latestMemories(rows).map(({ id }) => id)).toEqual(newest);
  // The result follows the order in which keys first appear, so a reversed input needs sorting
  // before it is compared.
  expect(
    latestMemories(rows.toReversed())
      .map(({ id }) => id)
      .sort(),
  ).toEqual(newest.toSorted());
  expect(latestMemories(rows, "other")).toEqual([]);
  expect(latestMemories(rows, "canvas", true)).toHaveLength(4);
});

test.each<[string, object]>([
  ["an unknown scope", { scope: "team" }],
  ["no key", { key: "" }],
  ["a version that is none", { version: 0 }],
  ["a blank summary", { summary: " " }],
  ["a project without a name", { scope: "project", project: " " }],
  ["a revision that is none", { sourceCanvasRevision: "main" }],
])("metadata with %s counts as none", (_, fields) => {
  expect(parseMemoryMeta(memory("a", fields).branchJson)).toBeNull();
});

test("searches find words, and pairs of Chinese characters", () => {
  // "月" stands alone and forms no pair, so it yields no token.
  expect([...memoryTextTokens("Spring-tide 5, 潮汐表 月")]).toEqual(["spring-tide", "5", "潮汐", "汐表"]);
  const rows = [
    memory("a", { key: "a", summary: "潮汐" }),
    memory("b", { key: "b" }, { content: "潮汐表" }),
    memory("c", { key: "c" }, { content: "月亮" }),
  ];
  // The query gives 看潮, 潮汐 and 汐表. Row "b" holds two of them, "a" one, and "c" none, so "c" drops
  // out.
  expect(rankMemoriesByKeywords(rows, "canvas", "看潮汐表").map(({ id }) => id)).toEqual(["b", "a"]);
  expect(rankMemoriesByKeywords(rows, "canvas", "看潮汐表", 1)).toHaveLength(1);
});
