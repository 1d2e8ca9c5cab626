/*
 * Runs the start, refreshes, switches and deletions of the canvas list through the real store,
 * against a test engine whose calls can be held back, answered late or failed. A typical test
 * opens the engine and fills the store with init. It then holds a call, changes something while
 * that call is on its way, and looks at the store after the answer.
 */
import { expect, test, vi } from "vitest";
import { addPendingAttachments, getPendingAttachments } from "../account/attachment-drafts.ts";
import { appStore } from "../app-store.ts";
import { deleteSubtree } from "../editing/card-deletion.ts";
import { deleteCanvas } from "../editing/delete-canvas.ts";
import { readLastCanvas, writeLastCanvas } from "../local-memory.ts";
import { openHeldEngine } from "../testing/held-engine.ts";
import {
  applyCanvasUpdate,
  createCanvas,
  init,
  refreshCanvases,
  renameCanvas,
  setCanvasWebSearch,
} from "./canvas-list.ts";
import { openCanvas } from "./open-canvas.ts";

const state = appStore.getState;
const titles = (): readonly string[] => state().canvases.map(({ id, title }) => `${id}: ${title}`);

// No listed canvas has the id "gone", so the search for it finds nothing and the first of the
// list, sea, opens.
test.each([
  ["sky", "sky"],
  ["gone", "sea"],
])("the start remembers %s and opens %s", async (remembered, opened) => {
  await openHeldEngine();
  writeLastCanvas(remembered);
  // Nothing is awaited between these calls, so the second finds the run of the first still going
  // and gets the very same promise.
  expect(init()).toBe(init());
  await init();
  expect(state()).toMatchObject({ currentCanvasId: opened, restoreCanvasWhenAvailable: false, settingsOpen: false });
});

test("an empty account waits for its first canvas, and without a provider shows the settings", async () => {
  await openHeldEngine({ canvases: [], providers: [] });
  await init();
  // With no canvas to open, openCanvas is not called, and the flag that an empty list raised stays
  // up.
  expect(state()).toMatchObject({ currentCanvasId: null, restoreCanvasWhenAvailable: true, settingsOpen: true });
});

test("an account's own window begins with the first window's canvas and then remembers for itself", async () => {
  await openHeldEngine();
  writeLastCanvas("sky");
  vi.stubGlobal("location", { search: "?account=7" });
  await init();
  expect(state().currentCanvasId).toBe("sky");
  await openCanvas("sea");
  // The window of account 7 writes to a key of its own, so the first window's key still says sky.
  expect([readLastCanvas(), localStorage.getItem("mossferry.lastCanvasId")]).toEqual(["sea", "sky"]);
});

test("a message that was begun on the empty screen keeps its files and repositories when that is asked for again", async () => {
  await openHeldEngine();
  await createCanvas();
  const data = new Uint8Array(1);
  const file = {
    id: "file",
    name: "moon.png",
    mediaType: "image/png",
    kind: "image",
    size: 1,
    source: "memory",
    data,
  } as const;
  const codebase = { id: "code", name: "tides", kind: "online", source: "ada/tides", available: true } as const;
  addPendingAttachments([file]);
  appStore.setState({ pendingCodebases: [codebase] });
  await createCanvas();
  // The screen was already empty when createCanvas ran again, so there was no canvas to leave and
  // the repositories stayed.
  expect([getPendingAttachments(), state().pendingCodebases]).toEqual([[file], [codebase]]);
  await openCanvas("sea");
  await createCanvas();
  // Opening sea dropped the repositories. The files are there again on return to the empty screen.
  expect([getPendingAttachments(), state().pendingCodebases]).toEqual([[file], []]);
});

test("a list that comes late undoes no new title, and one without news changes nothing", async () => {
  const { calls, repository } = await openHeldEngine();
  await init();
  calls.hold("canvas.list");
  void refreshCanvases();
  // The list is read here, before the rename, but its answer is held until after it. It therefore
  // carries the old title of sky.
  await calls.find("canvas.list").start();
  applyCanvasUpdate(await repository.renameCanvas("sky", "Night"));
  await calls.release();
  expect(titles()).toEqual(["sky: Night", "sea: Canvas"]);
  // Blanks trim to an empty title, which becomes the untitled name. The rename also makes sea the
  // newest, so it moves to the top.
  await renameCanvas("sea", "  ");
  expect(titles()).toEqual(["sea: 未命名画布", "sky: Night"]);
  const { canvases, completionSummaries, unreadNodeCanvasIds } = state();
  await refreshCanvases();
  // For arrays toContain compares by identity, so equal copies would fail here. A refresh without
  // news has to keep the very objects.
  for (const part of [canvases, completionSummaries, unreadNodeCanvasIds]) {
    expect(Object.values(state())).toContain(part);
  }
});

test("a switch moves at once, and back when it cannot be saved", async () => {
  const { calls } = await openHeldEngine();
  await init();
  const before = state().canvases[0]?.webSearch;
  calls.hold("canvas.setWebSearch");
  void setCanvasWebSearch("sea", !before);
  // Checked before anything is awaited, so only the change made ahead of the save can be seen.
  expect(state().canvases[0]?.webSearch).toBe(!before);
  await calls.find("canvas.setWebSearch").fail("Disk full");
  expect([state().canvases[0]?.webSearch, state().banner]).toEqual([before, "Disk full"]);
});

test("deleting the open canvas calls its waiting deletions off and opens the next; the last leaves none", async () => {
  await openHeldEngine();
  await init();
  await deleteSubtree("moon");
  await deleteCanvas("sea");
  expect(state()).toMatchObject({ currentCanvasId: "sky", pendingNodeDeletes: [] });
  expect([...state().unreadNodeCanvasIds.keys()]).toEqual(["stars"]);
  await deleteCanvas("sky");
  // Moves the faked clock a minute on, so that a timer left over from the deletion of moon would
  // get its chance to run and leave a banner.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(state()).toMatchObject({ currentCanvasId: null, canvases: [], banner: null });
});

test("neither a late list nor a late load brings a deleted canvas back", async () => {
  const { calls } = await openHeldEngine();
  await init();
  calls.hold("canvas.list", "node.tree");
  void refreshCanvases();
  void openCanvas("sky");
  for (const call of calls.waiting) await call.start();
  // Picks out the calls from before the deletion, so that only these are answered late.
  const late = calls.waiting;
  void deleteCanvas("sky");
  await vi.advanceTimersByTimeAsync(0);
  for (const call of late) await call.answer();
  expect([titles(), state().currentCanvasId]).toEqual([["sea: Canvas"], "sea"]);
});
