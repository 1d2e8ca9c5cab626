// @vitest-environment happy-dom
import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { sampleCanvas, sampleNode } from "#engine/store/testing/sample-records.ts";
import { openCanvas } from "#ui/store/canvases/open-canvas.ts";
import { settle } from "#ui/store/testing/held-calls.ts";
import { type HeldEngine, openHeldEngine } from "#ui/store/testing/held-engine.ts";
import { QuestionConversationDialog } from "./question-conversation-dialog.tsx";

/**
 * Filled by open() at the start of a test; the helpers below reach the held calls and the
 * repository through it, so open() has to come first.
 */
let engine: HeldEngine;
/** A conversation of that many turns, without the first ones if they are `lost`. */
const open = async (count: number, lost = 0): Promise<void> => {
  // Turn 0 is the root, with a null parent, and every later turn hangs from the one before it.
  // That makes a single chain, which the dialog must walk backwards from the last turn.
  const turns = Array.from({ length: count }, (_, index) =>
    sampleNode({
      id: `turn ${index}`,
      canvasId: "sea",
      parentId: index > 0 ? `turn ${index - 1}` : null,
      userMessage: `Question ${index}`,
      createdAt: index,
    }),
  );
  // With lost = 1, turn 0 is not stored, but turn 1 still names it as its parent. The chain then
  // ends at a card that is no root.
  engine = await openHeldEngine({ canvases: [sampleCanvas({ id: "sea" })], nodes: turns.slice(lost) });
  setLanguage("en");
  await openCanvas("sea");
  const request = { canvasId: "sea", nodeId: `turn ${count - 1}`, questions: [] };
  // Held before the render, so that the dialog's own read stays pending until loaded() answers it
  // and the loading state can be looked at.
  engine.calls.hold("node.tree");
  render(<QuestionConversationDialog request={request} onClose={() => undefined} />);
};
afterEach(cleanup);

const press = (name: string) =>
  act(async () => {
    screen.getByRole("button", { name }).click();
    await settle();
  });
const loaded = () => act(() => engine.calls.find("node.tree").answer());
const headings = () => screen.getAllByRole("heading", { level: 3 }).map(({ textContent }) => textContent);

test("the turns before the question come a page at a time, the last first", async () => {
  await open(20);
  await loaded();
  // The 20 turns make pages of 8, 8 and 4 from the start. The newest page therefore has four
  // headings, and two presses bring 12 and then 20.
  expect(headings()).toEqual([...Array(3).fill("Earlier conversation"), "Card asking this question"]);
  for (const count of [12, 20]) {
    await press("Show earlier conversation");
    expect(headings()).toHaveLength(count);
  }
  expect(screen.queryByRole("button", { name: "Show earlier conversation" })).toBeNull();
  expect(screen.queryByRole("alert")).toBeNull();
});

test("a conversation whose beginning is missing says so, and looks for it again", async () => {
  await open(3, 1);
  // The path is already incomplete here, but the alert has to wait until the read is over.
  expect([screen.getByRole("status").textContent, screen.queryByRole("alert")]).toEqual([
    "Loading conversation…",
    null,
  ]);
  await loaded();
  expect([headings().length, screen.getByRole("alert").textContent]).toEqual([
    2,
    expect.stringContaining("unavailable"),
  ]);

  // Puts the missing root back into the repository, so that the retry has something new to find.
  await engine.repository.mutate((state) => ({
    state: { ...state, nodes: [...state.nodes, sampleNode({ id: "turn 0", canvasId: "sea" })] },
    result: undefined,
  }));
  await press("Retry");
  await loaded();
  expect([headings().length, screen.queryByRole("alert")]).toEqual([3, null]);
});
