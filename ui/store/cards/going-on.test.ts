/*
 * Runs the store against a held engine whose computer adds cards below "plan", and checks where
 * the selection and the draft key end up. The first test keeps the canvas open and brings the new
 * card in three ways; the second leaves the canvas, lets the path grow and comes back. In both, a
 * reader at the end of the path is moved on, while one who chose an earlier card stays there.
 */
import { expect, test } from "vitest";
import { codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { currentDraftKey } from "../account/attachment-drafts.ts";
import { appStore } from "../app-store.ts";
import { openCanvas, selectNode } from "../canvases/open-canvas.ts";
import { resetAppStore } from "../reset-app-store.ts";
import { adoptRemoteQueuedTurns, adoptResumedTurn } from "../streaming/remote-turns.ts";
import { type HeldEngine, openHeldEngine, twoCanvases } from "../testing/held-engine.ts";
import { rememberOpenCard } from "./going-on.ts";

const task = { canvasId: "sea", providerId: codexAgentProviderId, model: "model" };
const refresh = () => openCanvas("sea", { expectedCanvasId: "sea" });
const readReport = ({ computer }: HeldEngine) => adoptRemoteQueuedTurns("sea", computer.report("sea"));

test.each<readonly [string, (engine: HeldEngine) => unknown]>([
  ["the report of its computer", readReport],
  [
    "sync, and then the report",
    async (engine) => {
      await engine.computer.sync();
      await refresh();
      readReport(engine);
    },
  ],
  ["an answer that names it", () => adoptResumedTurn("plan", "agent 1", "Next")],
])(
  "who waits at the end of a path goes along with the next card, and so does what is being written: %s",
  async (_, bring) => {
    const engine = await openHeldEngine({ ...twoCanvases, nodes: [sampleNode({ ...task, id: "plan" })] });
    await openCanvas("sea");
    const key = () => currentDraftKey(appStore.getState());
    const written = key();
    await engine.computer.send({ ...task, parentId: "plan", content: "Next", deliveryId: "delivery:1" });
    await bring(engine);
    // The key is unchanged although the selection moved: goOnTo gives the reached card the key of
    // the one left, and the other way round.
    expect([appStore.getState().selectedNodeId, key()]).toEqual(["agent 1", written]);

    // Who turns back does not find it there as well.
    selectNode("plan");
    const other = key();
    await refresh();
    readReport(engine);
    // "agent 1" is already among the known cards by now, so newestBelow finds nothing new under
    // "plan" and the selection holds.
    expect([appStore.getState().selectedNodeId, key() === written, key()]).toEqual(["plan", false, other]);
    selectNode("agent 1");
    expect(key()).toBe(written);
  },
);

test("who comes back to where a path ended has gone along with it, but not who had turned back before", async () => {
  const engine = await openHeldEngine({ ...twoCanvases, nodes: [sampleNode({ ...task, id: "plan" })] });
  const leaveFrom = async (nodeId: string) => {
    selectNode(nodeId);
    // Must run while "sea" is still open, since it looks in the store's cards for children of this
    // one.
    rememberOpenCard(nodeId);
    await openCanvas("sky");
  };
  const goOn = async (parentId: string) => {
    const { nodeId } = await engine.computer.send({ ...task, parentId, content: "Next", deliveryId: parentId });
    await engine.computer.sync();
    return nodeId;
  };
  const reached = () => [appStore.getState().selectedNodeId, currentDraftKey(appStore.getState())];
  await openCanvas("sea");
  const written = currentDraftKey(appStore.getState());
  await leaveFrom("plan");
  // The inner call answers "plan" with "agent 1", the outer one answers that with "agent 2", so
  // the return has to cross two cards.
  await goOn(await goOn("plan"));
  await openCanvas("sea");
  expect(reached()).toEqual(["agent 2", written]);

  // "agent 1" already has "agent 2" below it, so no waiting card is remembered and "agent 3" does
  // not pull the reader along.
  await leaveFrom("agent 1");
  await goOn("agent 2");
  await openCanvas("sea");
  expect(appStore.getState().selectedNodeId).toBe("agent 1");

  // Another account is on screen meanwhile.
  await leaveFrom("agent 3");
  // The remembered waiting card has to outlast the store's reset for "agent 4" to be reached.
  resetAppStore();
  await goOn("agent 3");
  await openCanvas("sea");
  expect(appStore.getState().selectedNodeId).toBe("agent 4");
});
