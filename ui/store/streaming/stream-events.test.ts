import { expect, test, vi } from "vitest";
import type { NodeDoneEvent } from "#engine/shared/event-hub.ts";
import { interruptedTurnError } from "#engine/store/records/unfinished-turns.ts";
import { appStore } from "../app-store.ts";
import { init } from "../canvases/canvas-list.ts";
import { openCanvas } from "../canvases/open-canvas.ts";
import { markNodeRead } from "../canvases/read-state.ts";
import { resetAppStore } from "../reset-app-store.ts";
import { send } from "../sending/send-message.ts";
import { settle } from "../testing/held-calls.ts";
import { messageSaying, openHeldEngine } from "../testing/held-engine.ts";
import { applyDelta, applyDone } from "./stream-events.ts";

const cardOf = (nodeId: string) => appStore.getState().nodes.get(nodeId);
const unreadIds = (): readonly string[] => [...appStore.getState().unreadNodeCanvasIds.keys()];

const beginTurn = async () => {
  const engine = await openHeldEngine();
  await init();
  const nodeId = (await send(messageSaying("Why?")))?.nodeId ?? "";
  await settle();
  const model = engine.turns.get("Why?");
  if (!model) throw new Error("The model was not asked");
  return { ...engine, nodeId, model };
};

const done = (nodeId: string, assistantMessage: string): NodeDoneEvent => ({
  nodeId,
  canvasId: "sea",
  parentId: "moon",
  assistantMessage,
  reasoningMessage: "",
  usage: null,
  sources: [],
});

const counting = (from: number, count: number): string =>
  Array.from({ length: count }, (_, index) => `${from + index}, `).join("");

test.each([
  ["the canvas", () => openCanvas("sky").then(() => openCanvas("sea"))],
  [
    "the account",
    () =>
      Promise.resolve()
        .then(resetAppStore)
        .then(() => init()),
  ],
])("a fast model's answer repeats nothing after %s was left and opened again", async (_, leaveAndReturn) => {
  const { nodeId, model } = await beginTurn();
  model.onDelta(counting(0, 200));
  await vi.advanceTimersByTimeAsync(1_600);
  // This piece has the answer saved, far ahead of what was shown.
  model.onDelta(counting(200, 10));
  await settle();
  expect(cardOf(nodeId)?.assistantMessage).toHaveLength(320);
  await leaveAndReturn();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(cardOf(nodeId)?.assistantMessage).toBe(counting(0, 210));
  model.onDelta(counting(210, 10));
  await vi.advanceTimersByTimeAsync(5_000);
  expect(cardOf(nodeId)).toMatchObject({ status: "streaming", assistantMessage: counting(0, 220) });
});

test("a slow model's answer is whole after its canvas was left, though none of it is saved yet", async () => {
  const { nodeId, model } = await beginTurn();
  for (const canvasId of ["sky", "sea", "sea"]) {
    model.onDelta("ha");
    await vi.advanceTimersByTimeAsync(20);
    await openCanvas(canvasId);
  }
  expect(cardOf(nodeId)?.assistantMessage).toBe("hahaha");
});

test("a slow model's texts are whole after another account was on screen", async () => {
  const { nodeId, model } = await beginTurn();
  model.onReasoningDelta?.("Gravity.");
  model.onDelta("The moon ");
  await vi.advanceTimersByTimeAsync(100);
  resetAppStore();
  await init();
  expect(cardOf(nodeId)).toMatchObject({ reasoningMessage: "Gravity.", assistantMessage: "The moon " });
  model.onDelta("pulls.");
  await vi.advanceTimersByTimeAsync(100);
  expect(cardOf(nodeId)?.assistantMessage).toBe("The moon pulls.");
});

test("a second end changes the answer, outlives an older load, and does not make the card unread again", async () => {
  const { nodeId, model, calls } = await beginTurn();
  model.onDelta("The moon.");
  model.onDone("", undefined, []);
  await vi.advanceTimersByTimeAsync(100);
  expect(unreadIds()).toContain(nodeId);
  markNodeRead(nodeId);
  calls.hold("node.tree");
  void openCanvas("sea");
  await calls.find("node.tree").start();
  applyDone(done(nodeId, "The moon. And the sun."));
  await calls.release();
  applyDelta({ nodeId, textSoFar: "The moon. And the sun. Too late." });
  expect(cardOf(nodeId)).toMatchObject({ status: "done", assistantMessage: "The moon. And the sun." });
  expect(unreadIds()).not.toContain(nodeId);
});

test("an end without a text keeps what was streamed, and a card that was answered already is not unread", async () => {
  const { nodeId } = await beginTurn();
  applyDelta({ nodeId, textSoFar: "The moon." });
  await send(messageSaying("Go on"));
  applyDone(done(nodeId, ""));
  expect(cardOf(nodeId)).toMatchObject({ status: "done", assistantMessage: "The moon." });
  expect(unreadIds()).not.toContain(nodeId);
  expect(appStore.getState().unreadNodeCanvasIds.has(nodeId)).toBe(false);
});

test("of more than 128 cards that are not on screen, the first is forgotten", async () => {
  const { repository } = await openHeldEngine();
  const card = { ...messageSaying(""), canvasId: "sky", parentId: "stars", userMessage: "" };
  const ids = [(await repository.createNode(card)).id, (await repository.createNode(card)).id];
  for (const nodeId of [...ids, ...Array.from({ length: 127 }, (_, index) => `${index}`)]) {
    applyDelta({ nodeId, textSoFar: "Heard" });
  }
  await openCanvas("sky");
  expect(ids.map((id) => cardOf(id)?.assistantMessage)).toEqual(["", "Heard"]);
});

test("a turn that runs here goes on, though another device has taken it for interrupted", async () => {
  const { nodeId, model, repository } = await beginTurn();
  await repository.mutate((state) => {
    const nodes = state.nodes.map((node) =>
      node.id === nodeId ? { ...node, status: "error" as const, error: interruptedTurnError } : node,
    );
    return { state: { ...state, nodes }, result: undefined };
  });
  await openCanvas("sea");
  expect(cardOf(nodeId)).toMatchObject({ status: "streaming", error: null });
  model.onDelta("The moon.");
  await vi.advanceTimersByTimeAsync(100);
  expect(cardOf(nodeId)?.assistantMessage).toBe("The moon.");
});
