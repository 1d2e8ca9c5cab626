/*
 * Checks which card is selected when a canvas opens, and what becomes of loads that overlap, fail
 * or are overtaken. The canvas sea holds the cards tides and moon, with moon the newest, so moon
 * is the choice when nothing else is wanted.
 */
import { expect, test } from "vitest";
import { appStore } from "../app-store.ts";
import { deleteSubtree } from "../editing/card-deletion.ts";
import { readOpenDetail, writeOpenDetail } from "../local-memory.ts";
import { openHeldEngine } from "../testing/held-engine.ts";
import { createCanvas } from "./canvas-list.ts";
import { openCanvas, selectNode } from "./open-canvas.ts";

const state = appStore.getState;

// The last two columns are the selection and what is stored afterwards. A choice is stored only
// where nothing was remembered. "No card" reads back as the empty text, and "gone" stays stored
// though moon is shown.
test.each([
  ["nothing", undefined, "moon", "moon"],
  ["no card", null, null, ""],
  ["a card", "tides", "tides", "tides"],
  ["a card that is gone", "gone", "moon", "gone"],
])("the selection of a canvas that remembers %s", async (_, remembered, selected, rememberedAfter) => {
  await openHeldEngine();
  if (remembered !== undefined) writeOpenDetail("sea", remembered);
  await openCanvas("sea");
  expect([state().selectedNodeId, readOpenDetail("sea")]).toEqual([selected, rememberedAfter]);
});

test("loading the open canvas again keeps its selection, or that it has none, and its very cards", async () => {
  await openHeldEngine();
  await openCanvas("sea");
  const { nodes } = state();
  for (const selected of ["tides", null]) {
    selectNode(selected);
    await openCanvas("sea");
    expect(state().selectedNodeId).toBe(selected);
  }
  // The reloaded cards are equal, so the map itself must be the same object.
  expect(state().nodes).toBe(nodes);
});

test("the composer starts over with a new canvas, and with the first that opens after it", async () => {
  await openHeldEngine();
  const ticks: number[] = [];
  for (const open of [
    () => openCanvas("sea"),
    () => openCanvas("sky"),
    createCanvas,
    createCanvas,
    () => openCanvas("sea"),
  ]) {
    await open();
    ticks.push(state().composerResetTick);
  }
  // Only an opening from the empty screen counts, so sea to sky stays at 1. Each createCanvas adds
  // one, giving 2 and 3, and sea after that makes 4.
  expect(ticks).toEqual([1, 1, 2, 3, 4]);
});

test("a card that waits for its deletion is selected neither by hand nor from memory", async () => {
  await openHeldEngine();
  await openCanvas("sea");
  await deleteSubtree("moon");
  selectNode("moon");
  expect(state().selectedNodeId).toBe("tides");
  await openCanvas("sky");
  await openCanvas("sea");
  // Moon is still remembered but hidden, so the newest card that shows is taken and the memory is
  // left alone.
  expect([readOpenDetail("sea"), state().selectedNodeId]).toEqual(["moon", "tides"]);
});

test("a load that fails changes nothing and tells its caller, unless nobody wants it any more", async () => {
  const { calls } = await openHeldEngine();
  await openCanvas("sea");
  const before = state();
  calls.hold();
  // The second load takes the place of the first, so the first one's failure concerns nobody and
  // it ends quietly.
  const outcomes = Promise.allSettled([openCanvas("sky"), openCanvas("sky")]);
  for (const call of calls.waiting) await call.fail("Unreadable");
  expect(await outcomes).toMatchObject([{ status: "fulfilled" }, { reason: { message: "Unreadable" } }]);
  expect(state()).toBe(before);
});

test("a refresh never takes the user back from where they are going", async () => {
  const { calls } = await openHeldEngine();
  await openCanvas("sea");
  calls.hold();
  void openCanvas("sky");
  // Finds the load of sky on its way and only marks it outdated, so sky is read again and sea is
  // not.
  void openCanvas("sea", { expectedCanvasId: "sea" });
  await calls.release();
  await openCanvas("sea", { expectedCanvasId: "sea" });
  expect(state().currentCanvasId).toBe("sky");
});
