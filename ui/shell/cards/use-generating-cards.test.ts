// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { beforeEach, expect, test } from "vitest";
import type { CompletionSummaryItem } from "#engine/store/repository/card-operations.ts";
import { type AppState, type Canvas, type Card, initialAppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { installScriptedEngine } from "../account/testing/scripted-engine.ts";
import { useGeneratingCards } from "./use-generating-cards.ts";

let engine: ReturnType<typeof installScriptedEngine>;
let hook: { readonly current: ReturnType<typeof useGeneratingCards> };
const canvases = [{ id: "A" }, { id: "B" }] as Canvas[];
// The state is set before the hook renders, because the hook takes in the store once on mounting.
// Each test so starts with canvas A open and a list of its own.
beforeEach(() => {
  engine = installScriptedEngine();
  appStore.setState({ ...initialAppState, canvases, currentCanvasId: "A" });
  hook = renderHook(useGeneratingCards).result;
});

/** "B2" is a card of canvas B that was made at the time 2. */
const cards = (statuses: Readonly<Record<string, Card["status"]>>) =>
  new Map(
    Object.entries(statuses).map(([id, status]) => {
      // An id has to be one letter and one digit, as only these two characters are read: "B3" lies
      // on canvas B at the time 3, but "A12" would count as made at 1.
      const card = { id, canvasId: id[0], createdAt: Number(id[1]), status, userMessage: "Why?" };
      return [id, card as Card & CompletionSummaryItem];
    }),
  );
/**
 * Merges the change into the store and answers the ids that the hook then shows. What a change
 * does not name stays as it was, so the steps of a test build on one another.
 */
const after = (change: Partial<AppState>): readonly string[] => {
  act(() => appStore.setState(change));
  return hook.current.map(({ id }) => id);
};
/**
 * Tells of the end by the event alone. The cards in the store keep the status "streaming".
 */
const end = (nodeId: string) =>
  engine.emit("nodeError", { nodeId, message: "", cancelled: true, assistantMessage: "", reasoningMessage: "" });

test("the open canvas speaks for its own cards and the summaries for all others, newest first", () => {
  const completionSummaries = cards({ A1: "streaming", B1: "streaming", B3: "streaming", B4: "error" });
  // B4 has failed and drops out. B3 leads with the time 3, before A1 and B1, which share the time
  // 1.
  expect(after({ completionSummaries })).toEqual(["B3", "A1", "B1"]);
  // The summary still has A1 streaming, but its card on the open canvas is cancelled, and that one
  // counts.
  expect(after({ nodes: cards({ A1: "cancelled", A2: "streaming" }) })).toEqual(["B3", "A2", "B1"]);

  // A5 is done and adds nothing, so the hook must keep the very same array, not just an equal one.
  const list = hook.current;
  after({ nodes: cards({ A1: "cancelled", A2: "streaming", A5: "done" }) });
  expect(hook.current).toBe(list);

  // No summary knows A2 yet.
  expect(after({ currentCanvasId: null, nodes: cards({}) })).toEqual(["B3", "A2", "B1"]);
  expect(after({ canvases: canvases.slice(0, 1) })).toEqual(["A2"]);
});

test("a card whose end was told stays ended, until the account's canvases are gone", async () => {
  after({ completionSummaries: cards({ B1: "streaming" }), nodes: cards({ A1: "streaming" }) });
  await end("A1");
  await end("B1");
  expect(hook.current).toEqual([]);
  // New maps that still say "streaming" must not bring back a card whose end was told.
  expect(after({ completionSummaries: cards({ B1: "streaming" }), nodes: cards({ A1: "streaming" }) })).toEqual([]);
  after({ canvases: [] });
  // The empty list of canvases has led to a new tracker, which knows of no ends. A1 returns
  // because the open canvas is read at every change; B1 does not, because its summaries are still
  // the same map and are not handed over again.
  expect(after({ canvases })).toEqual(["A1"]);
});

test("a card once seen done runs again only when the open canvas says so", () => {
  after({ completionSummaries: cards({ B1: "done" }) });
  expect(after({ completionSummaries: cards({ B1: "streaming" }) })).toEqual([]);
  expect(after({ currentCanvasId: "B", nodes: cards({ B1: "streaming" }) })).toEqual(["B1"]);
});

test("turns on computers run before any list has their cards, but no message that is still on its way", () => {
  const remoteActivitySummaries = cards({ A3: "streaming", B4: "streaming", B5: "streaming" });
  const completionSummaries = cards({ B5: "done" });
  const [sent] = cards({ A6: "streaming" }).values();
  const nodes = new Map([["A6", { ...sent, delivery: { state: "sending" } } as Card]]);
  // Of four streaming cards two are left: B5 is done in its summary, and A6 is still being sent.
  expect(after({ remoteActivitySummaries, completionSummaries, nodes })).toEqual(["B4", "A3"]);
  expect(after({ remoteActivitySummaries: cards({ A3: "done" }) })).toEqual([]);
});
