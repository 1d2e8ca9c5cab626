// @vitest-environment happy-dom
import { describe, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { appStore } from "../app-store.ts";
import { init } from "../canvases/canvas-list.ts";
import { openCanvas, selectNode } from "../canvases/open-canvas.ts";
import { hiddenByPendingDeletes } from "../cards/staged-subtrees.ts";
import { resetAppStore } from "../reset-app-store.ts";
import { settle } from "../testing/held-calls.ts";
import { openHeldEngine, twoCanvases } from "../testing/held-engine.ts";
import { canvasUndoStore } from "./canvas-undo.ts";
import { deleteSubtree, stagedDeleteTtl, undoPendingNodeDelete } from "./card-deletion.ts";
import { autoLayout, saveGeometry, savePosition } from "./card-geometry.ts";
import { updateManualNodeContent } from "./manual-content.ts";
import { undoCanvasAction } from "./undo-canvas-action.ts";

const state = () => appStore.getState();

/**
 * Opens the canvas "sea" on a held engine. The language is set because the tests compare English
 * banners. `storedIds` reads the repository, so a test can tell what is stored from what is shown.
 */
const openSea = async (stored = twoCanvases) => {
  const engine = await openHeldEngine(stored);
  setLanguage("en");
  await init();
  const storedIds = async () => (await engine.repository.getTree("sea")).map(({ id }) => id);
  return { ...engine, storedIds };
};

/**
 * Pending cards stay in `nodes`, so the visible ones have to be worked out with the same filter
 * that the store uses.
 */
const shownIds = (): readonly string[] => {
  const { nodes, currentCanvasId, pendingNodeDeletes } = state();
  const hidden = hiddenByPendingDeletes(nodes, currentCanvasId, pendingNodeDeletes);
  return [...nodes.keys()].filter((id) => !hidden.has(id));
};

const undoCount = (): number => canvasUndoStore.getState().entries.length;

describe("moving", () => {
  const placeOf = (id: string) => state().nodes.get(id)?.position;

  test("presses in a row walk back moves, sizes and an arrangement, behind writes that are still on their way", async () => {
    const { calls, repository } = await openSea();
    await savePosition("moon", 1, 1);
    // The target equals both the stored and the shown place, so this is no move and adds no undo
    // entry.
    await savePosition("moon", 1, 1, { x: 1, y: 1 });
    expect(undoCount()).toBe(1);

    // Keeps both writes below unanswered, so that the undos are asked for while the writes are
    // still pending.
    calls.hold("canvas.setPositions");
    void saveGeometry("moon", 5, 5, 400, 300);
    void autoLayout(new Map([["tides", { width: 340, height: 100 }]]), []);
    // The arrangement already uses the new size of "moon", though its write is held. "tides" is
    // 340 wide above a card of 400, so it starts at (400 - 340) / 2 = 30, and "moon" follows at
    // 100 + 80 = 180.
    expect([placeOf("tides"), placeOf("moon")]).toEqual([
      { x: 30, y: 0 },
      { x: 0, y: 180 },
    ]);
    // Of three entries, these take back the arrangement and the resize. The first move stays, so
    // "moon" ends at 1,1 without a size and one entry is left.
    const undos = [undoCanvasAction(), undoCanvasAction()];
    await calls.release();
    await Promise.all(undos);
    const moon = { position: { x: 1, y: 1 }, size: null };
    expect(state().nodes.get("moon")).toMatchObject(moon);
    expect(await repository.getNode("moon")).toMatchObject(moon);
    expect(canvasUndoStore.getState()).toMatchObject({ busy: false, entries: [{ kind: "positions" }] });
  });

  test("a failed write puts back only what nobody has moved since", async () => {
    const { calls } = await openSea();
    calls.hold("canvas.setPositions");
    // 7,7 is where "tides" was shown, not where it is stored, and it is the place the failed write
    // must return it to.
    void autoLayout(new Map(), [{ id: "tides", position: { x: 7, y: 7 } }]);
    void savePosition("moon", 9, 9);
    await settle();
    // This fails the arrangement's write, the first in line. Its undo entry goes with it, which
    // leaves the one for the move of "moon".
    await calls.find("canvas.setPositions").fail("The disk is full");
    expect([placeOf("tides"), placeOf("moon"), state().banner, undoCount()]).toEqual([
      { x: 7, y: 7 },
      { x: 9, y: 9 },
      "The disk is full",
      1,
    ]);
  });

  test("a failed undo makes those behind it give up, and can be tried again", async () => {
    const { calls } = await openSea();
    // Leaves "moon" at x = 3 with three entries, for x = 1, 2 and 3.
    for (const x of [1, 2, 3]) await savePosition("moon", x, 0);
    calls.hold("canvas.setPositions");
    const undos = [undoCanvasAction(), undoCanvasAction()];
    await settle();
    // The first undo would have gone from 3 to 2. As it fails, the second must not go ahead on its
    // own, so place and entries stay as they were.
    await calls.find("canvas.setPositions").fail("The disk is full");
    await Promise.all(undos);
    expect([placeOf("moon")?.x, undoCount()]).toEqual([3, 3]);
    await calls.release();
    await undoCanvasAction();
    expect(placeOf("moon")?.x).toBe(2);
  });

  test("a load that read the cards before a move does not move them back", async () => {
    const { calls } = await openSea();
    calls.hold("node.tree");
    void openCanvas("sea");
    // The tree is read now, before the move, while its answer is held back until after it.
    await calls.find("node.tree").start();
    await savePosition("moon", 9, 9);
    await calls.release();
    expect(placeOf("moon")).toEqual({ x: 9, y: 9 });
  });
});

describe("deleting", () => {
  test("a card is hidden at once, comes back with its selection, and is gone after half a minute", async () => {
    const { storedIds } = await openSea();
    selectNode("moon");
    // Two presses in a row: the second must neither hide more nor leave a banner. The selection
    // passes from "moon" to its parent "tides".
    await Promise.all([deleteSubtree("moon"), deleteSubtree("moon")]);
    expect([shownIds(), state().selectedNodeId, state().banner]).toEqual([["tides"], "tides", null]);
    await undoCanvasAction();
    expect([shownIds(), state().selectedNodeId, undoCount()]).toEqual([["tides", "moon"], "moon", 0]);

    await deleteSubtree("moon");
    // Sets the clock back by an hour. The deadline must not move with it.
    vi.setSystemTime(Date.now() - 3_600_000);
    // One millisecond before the deadline the cards are still stored; the next step uses up that
    // last one.
    await vi.advanceTimersByTimeAsync(stagedDeleteTtl - 1);
    expect(await storedIds()).toEqual(["tides", "moon"]);
    await vi.advanceTimersByTimeAsync(1);
    expect([await storedIds(), [...state().nodes.keys()], undoCount()]).toEqual([["tides"], ["tides"], 0]);
  });

  test("the last cards take their canvas along, and an undo from the empty screen brings all back", async () => {
    await openSea();
    await deleteSubtree("moon");
    // "moon" is already pending. Its deletion is called off and taken into this one, which is why
    // a single entry with a count of 2 remains.
    await deleteSubtree("tides");
    expect(state()).toMatchObject({
      currentCanvasId: null,
      canvases: [{ id: "sky" }],
      pendingNodeDeletes: [{ rootNodeId: "tides", deletedCount: 2 }],
    });
    // One undo is enough: it reopens "sea" and brings back both cards, with the canvas list at two
    // again.
    await undoCanvasAction();
    expect([state().currentCanvasId, state().canvases.length, shownIds()]).toEqual(["sea", 2, ["tides", "moon"]]);
  });

  // "moon" leaves its canvas in place, while "tides" takes the canvas along, so both ways of
  // restoring are covered.
  test.each(["moon", "tides"])("an undo that comes while %s is being deleted for good restores it", async (id) => {
    const { calls, storedIds } = await openSea();
    await deleteSubtree(id);
    calls.hold("node.deleteSubtree");
    // The deadline passes and the final delete starts, but it is held, so the undo below arrives
    // in the middle of it.
    await vi.advanceTimersByTimeAsync(stagedDeleteTtl);
    const undone = undoCanvasAction();
    await settle();
    await calls.release();
    await undone;
    expect([shownIds(), await storedIds(), state().banner]).toEqual([["tides", "moon"], ["tides", "moon"], null]);
  });

  test("an undo that was asked for in time restores the cards, though it had to wait behind a move", async () => {
    const { calls, storedIds } = await openSea();
    calls.hold("canvas.setPositions");
    void savePosition("tides", 9, 9);
    await deleteSubtree("moon");
    // Asked for before the deadline, but it has to wait for the held move. The deletion is carried
    // out meanwhile and keeps its undo entry, because its token is among `pendingUndoIds`.
    const undone = undoCanvasAction();
    await vi.advanceTimersByTimeAsync(stagedDeleteTtl);
    await calls.release();
    await undone;
    // The entry that is left belongs to the move of "tides".
    expect([shownIds(), await storedIds(), undoCount()]).toEqual([["tides", "moon"], ["tides", "moon"], 1]);
  });

  test("a canvas that goes with its last cards does not call off the opening of another", async () => {
    const { calls } = await openSea();
    calls.hold("node.tree");
    // The load of "sky" is still under way when "sea" is left along with its last cards.
    void openCanvas("sky");
    await deleteSubtree("tides");
    await calls.release();
    expect(state().currentCanvasId).toBe("sky");
  });

  test("a failed undo leaves the deletion to go on, and a failed deletion shows the cards again", async () => {
    const { calls } = await openSea();
    await deleteSubtree("tides");
    calls.hold("node.cancelStagedDelete");
    void undoCanvasAction();
    await settle();
    await calls.find("node.cancelStagedDelete").fail("Not now");
    // The entry stays after a failed undo, so the deletion can still be called off.
    expect([state().banner, undoCount()]).toEqual(["Undo failed: Not now", 1]);

    calls.hold("node.deleteSubtree");
    // The failed undo has set the timer again for the old deadline, so the final delete starts
    // within this time.
    await vi.advanceTimersByTimeAsync(stagedDeleteTtl);
    void undoCanvasAction();
    await settle();
    await calls.find("node.deleteSubtree").fail("The disk is full");
    expect([state().banner, shownIds()]).toEqual(["Delete failed: The disk is full", ["tides", "moon"]]);
  });

  test("what another device deleted meanwhile does not come back", async () => {
    const { repository } = await openSea();
    await deleteSubtree("tides");
    // Plays the other device: it deletes straight in the repository, past the store.
    await repository.deleteSubtree("moon");
    await undoPendingNodeDelete(state().pendingNodeDeletes[0]?.token ?? "");
    expect(state().banner).toMatch(/deleted on another device/);
    expect(state().canvases).toHaveLength(2);
    // The canvas had gone with its cards, and here only the list is refreshed. "sea" has to be
    // opened to see what is left.
    await openCanvas("sea");
    expect(shownIds()).toEqual(["tides"]);
  });

  test("an account switch drops a deletion without carrying it out", async () => {
    const { storedIds } = await openSea();
    await deleteSubtree("moon");
    resetAppStore();
    // Runs past the deadline to show that no timer from before the reset deletes the cards.
    await vi.advanceTimersByTimeAsync(stagedDeleteTtl);
    expect(await storedIds()).toEqual(["tides", "moon"]);
  });
});

test("a note keeps what was typed after an edit that fails, and takes back one that fails last", async () => {
  const note = sampleNode({ id: "note", canvasId: "sea", providerId: "", model: "", userMessage: "" });
  const { calls, repository } = await openSea({ ...twoCanvases, nodes: [note] });
  const texts = async () => [state().nodes.get("note")?.userMessage, (await repository.getNode("note"))?.userMessage];
  calls.hold("node.updateManualContent");
  void updateManualNodeContent("note", "High");
  void updateManualNodeContent("note", "High water");
  // The first edit fails when the card already reads "High water". Since that is not the text that
  // failed, it is kept, and the second edit then saves it.
  await calls.find("node.updateManualContent").fail("The disk is full");
  await calls.find("node.updateManualContent").answer();
  expect(await texts()).toEqual(["High water", "High water"]);

  void updateManualNodeContent("note", "Low water");
  // Nothing was typed after this edit, so the card goes back to the text it had before it.
  await calls.find("node.updateManualContent").fail("The disk is full");
  expect(await texts()).toEqual(["High water", "High water"]);
});
