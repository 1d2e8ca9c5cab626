/*
 * Checks how the reports of a computer reach the store, using a held engine whose `computer` makes
 * cards, changes them and reports them. Most tests begin with "agent 1" below "moon" and "agent 2"
 * below that, known to the computer alone, and then hand its report to the store. Where a report
 * brings nothing new, the tests compare the `nodes` map by identity, since a new map would wake
 * every view.
 */
import { expect, test } from "vitest";
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { activityInboxStore } from "../activity/activity-inbox-store.ts";
import { appStore } from "../app-store.ts";
import { init } from "../canvases/canvas-list.ts";
import { openCanvas } from "../canvases/open-canvas.ts";
import { resetAppStore } from "../reset-app-store.ts";
import { openHeldEngine } from "../testing/held-engine.ts";
import { adoptRemoteQueuedTurns, adoptResumedTurn, refreshRemoteActivity } from "./remote-turns.ts";

const state = appStore.getState;

/** The computer has made a card below "moon", and another below that. */
const openWithTurns = async () => {
  // The cards are sent straight to the computer, past the store, so only a report can bring them
  // on screen.
  const engine = await openHeldEngine();
  await init();
  const task = { canvasId: "sea", providerId: codexAgentProviderId, model: "model" };
  await engine.computer.send({ ...task, parentId: "moon", content: "One", deliveryId: "delivery:1" });
  await engine.computer.send({ ...task, parentId: "agent 1", content: "Two", deliveryId: "delivery:2" });
  return engine;
};

test("cards that only the computer knows are shown and followed, grow, and stay until sync brings them", async () => {
  const { computer } = await openWithTurns();
  // "sea" is open, so a report for "sky" must change nothing.
  adoptRemoteQueuedTurns("sky", computer.report("sea"));
  expect(state().nodes.size).toBe(2);
  adoptRemoteQueuedTurns("sea", computer.report("sea"));
  expect([[...state().nodes.keys()], state().selectedNodeId]).toEqual([
    ["tides", "moon", "agent 1", "agent 2"],
    "agent 2",
  ]);

  const { nodes } = state();
  adoptRemoteQueuedTurns("sea", computer.report("sea"));
  // The same report again leaves the very same map.
  expect(state().nodes).toBe(nodes);
  computer.write("agent 2", "Working");
  adoptRemoteQueuedTurns("sea", computer.report("sea"));
  expect(state().nodes.get("agent 2")).toMatchObject({ assistantMessage: "Working", agent: { type: "codex" } });
  expect(state().nodes.get("moon")).toBe(nodes.get("moon"));
  const grown = state().nodes;
  computer.write("agent 2", " on it");
  adoptRemoteQueuedTurns("sea", computer.report("sea"));
  // The text has grown from "Working", yet the map is the old one. The first words did replace it,
  // as the card had shown no text before.
  expect(state().nodes).toBe(grown);
  // Leaves the canvas and returns. Sync has not brought the card, so the load alone could not
  // restore it or its text.
  for (const canvasId of ["sky", "sea"]) await openCanvas(canvasId);
  expect(state().nodes.get("agent 2")?.assistantMessage).toBe("Working on it");
});

test("a card shows what its agent does, until it has ended here", async () => {
  const { computer } = await openWithTurns();
  const report = (status: "running" | "completed"): void => {
    computer.change("agent 1", { activities: [{ id: "1", kind: "command", title: "npm test", status }] });
    adoptRemoteQueuedTurns("sea", computer.report("sea"));
  };
  const agent = () => state().nodes.get("agent 1")?.agent;
  report("running");
  expect(agent()).toMatchObject({
    type: "codex",
    remote: true,
    activities: [{ title: "npm test", status: "running" }],
  });
  const { nodes } = state();
  report("running");
  expect(state().nodes).toBe(nodes);
  const card = nodes.get("agent 1");
  // Ends the card here only, while the computer still reports on it.
  if (card) appStore.setState({ nodes: new Map(nodes).set(card.id, { ...card, status: "done" }) });
  report("completed");
  expect(agent()?.activities).toMatchObject([{ status: "running" }]);
});

test("a card that was deleted here does not come back because its computer still reports it", async () => {
  const { computer } = await openWithTurns();
  // "agent 2" must stay away too, as the card above it is missing.
  activityInboxStore.removeNodes(["agent 1"]);
  adoptRemoteQueuedTurns("sea", computer.report("sea"));
  expect([...state().nodes.keys()]).toEqual(["tides", "moon"]);
});

test("a message that had waited on the computer gets a card below the stopped one", async () => {
  await openWithTurns();
  // "moon" is the selected card, so the selection moves on with the conversation.
  adoptResumedTurn("moon", "next", "Go on");
  expect(state().selectedNodeId).toBe("next");
  expect(state().nodes.get("next")).toMatchObject({ parentId: "moon", userMessage: "Go on", status: "streaming" });
});

test("what runs on computers is known for all canvases, but never for another account", async () => {
  const { calls } = await openWithTurns();
  await refreshRemoteActivity();
  const summaries = state().remoteActivitySummaries;
  expect([...summaries.keys()].sort()).toEqual(["agent 1", "agent 2"]);
  await refreshRemoteActivity();
  // Unchanged activity keeps the same map.
  expect(state().remoteActivitySummaries).toBe(summaries);
  // The answer is held until the account has changed, so it arrives for a session that has ended
  // and must be dropped.
  calls.hold("remoteAgent.devices");
  void refreshRemoteActivity();
  resetAppStore();
  await calls.release();
  expect(state().remoteActivitySummaries.size).toBe(0);
});
