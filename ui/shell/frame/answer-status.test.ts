/*
 * Checks which change between two store states is news for a screen reader. Each row gives the
 * state before, the state after and the status to be told, or undefined where nothing may be said.
 * A state holds at most one card, under the same id throughout.
 */
import { expect, test } from "vitest";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import type { Card } from "#ui/store/app-state.ts";
import { answerNews } from "./answer-status.tsx";

/**
 * Makes a new map and a new card at each call, so no row passes merely because both states are the
 * same object.
 */
const canvas = (fields: Partial<Card>, currentCanvasId = "canvas") => ({
  currentCanvasId,
  nodes: new Map([["card", { ...toNodeView(sampleNode({ id: "card" })), ...fields }]]),
});
const empty = { currentCanvasId: "canvas", nodes: new Map<string, Card>() };
const sending = { state: "sending", startedAt: 1 } as const;
const sent = { state: "sent", startedAt: 1 } as const;

test.each([
  ["a message was sent", empty, canvas({ status: "streaming" }), "streaming"],
  ["the answer is there", canvas({ status: "streaming" }), canvas({ status: "done" }), "done"],
  ["the computer has yet to take it", empty, canvas({ status: "streaming", delivery: sending }), undefined],
  [
    "the computer has taken it",
    canvas({ status: "streaming", delivery: sending }),
    canvas({ status: "streaming", delivery: sent }),
    "streaming",
  ],
  ["the answer has got a title", canvas({ status: "done" }), canvas({ status: "done" }), undefined],
  ["another canvas is opened", canvas({ status: "streaming" }, "other"), canvas({ status: "done" }), undefined],
])("tells of what begins and ends on the open canvas: %s", (_, before, state, told) => {
  // The newer state goes first here, unlike in the rows.
  expect(answerNews(state, before)?.state).toBe(told);
});
