import { expect, test } from "vitest";
import { sampleNode } from "../testing/sample-records.ts";
import { chooseCard, interruptedTurnError } from "./unfinished-turns.ts";
import type { Node } from "./workspace-state.ts";

const running = { status: "streaming" } as const;
const interrupted = { status: "error", error: interruptedTurnError } as const;

test.each<[string, Partial<Node>, Partial<Node>, Partial<Node>]>([
  ["the later version holds", {}, { assistantMessage: "New" }, { assistantMessage: "New", updatedAt: 20 }],
  ["an answer outlives a running turn", {}, running, { status: "done", updatedAt: 21 }],
  ["an answer outlives a mark of a restart", {}, interrupted, { status: "done", updatedAt: 21 }],
  ["an unfinished turn may change", running, interrupted, { status: "error", updatedAt: 20 }],
  ["a finished turn may still be stopped", {}, { status: "cancelled" }, { status: "cancelled", updatedAt: 20 }],
])("%s", (_, earlierFields, laterFields, expected) => {
  const earlier = sampleNode({ ...earlierFields, updatedAt: 10 });
  const later = sampleNode({ ...laterFields, updatedAt: 20 });
  expect(chooseCard(earlier, later)).toMatchObject(expected);
  expect(chooseCard(later, earlier)).toMatchObject(expected);
});

test("no other device ends a turn that runs here, but what it changed of the card holds", () => {
  const local = sampleNode({ ...running, assistantMessage: "So far", updatedAt: 10 });
  const moved = { position: { x: 1, y: 2 }, assistantMessage: "" };
  expect(chooseCard(local, sampleNode({ ...interrupted, ...moved, updatedAt: 20 }), true)).toEqual({
    ...local,
    position: moved.position,
    updatedAt: 21,
  });
  const stopped = sampleNode({ status: "cancelled", updatedAt: 20 });
  expect(chooseCard(local, stopped, true)).toBe(stopped);
});
