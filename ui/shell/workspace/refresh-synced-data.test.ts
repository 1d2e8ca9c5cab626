/*
 * Tests how sync changes lead to reloads of the store, with the store real and the actions that
 * would reach the engine mocked. `openRefresh` makes each canvas list a promise that the test
 * settles by hand, so a reload can be held open while more changes arrive or the user moves on.
 * The tests then count the lists that were asked for, or look at the banner and the calls of
 * `openCanvas`.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "#engine/language/language-store.ts";
import { nextTask } from "#engine/shared/async.ts";
import { sampleCanvas } from "#engine/store/testing/sample-records.ts";
import { type AppState, initialAppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { refreshCanvases } from "#ui/store/canvases/canvas-list.ts";
import { openCanvas } from "#ui/store/canvases/open-canvas.ts";
import { createSyncRefresh } from "./refresh-synced-data.ts";

vi.mock("#ui/store/account/provider-actions.ts");
vi.mock("#ui/store/account/settings-actions.ts");
vi.mock("#ui/store/canvases/canvas-list.ts");
vi.mock("#ui/store/canvases/open-canvas.ts");

beforeEach(() => {
  setLanguage("en");
  appStore.setState(initialAppState);
  // Removes the calls and the list implementation of the test before, so counts start at zero. The
  // other mocks return undefined, which `Promise.all` accepts as already done.
  vi.resetAllMocks();
});

/** Each reload waits for its canvas list, which the test hands out. */
const openRefresh = () => {
  const lists: PromiseWithResolvers<void>[] = [];
  vi.mocked(refreshCanvases).mockImplementation(() => {
    const list = Promise.withResolvers<void>();
    lists.push(list);
    return list.promise;
  });
  const mounted = new AbortController();
  const { hear, start } = createSyncRefresh(mounted.signal);
  // Settles the newest list, then lets a task pass so that the reload can finish and the loop can
  // begin the next one. Calling it when no further reload has begun changes nothing, as a promise
  // settles once.
  const endReload = async (failure?: string): Promise<void> => {
    if (failure) lists.at(-1)?.reject(new Error(failure));
    else lists.at(-1)?.resolve();
    await nextTask();
  };
  return { hear: (dataChangedAt: number | null) => hear({ dataChangedAt }), start, lists, mounted, endReload };
};

test("changes wait for the store, and all that come during a reload share one more", async () => {
  const { hear, start, lists, endReload } = openRefresh();
  hear(1);
  expect(lists).toHaveLength(0);
  start();
  // The reload for 1 is running. Of these, 3 is the newest and null is ignored, so one more reload
  // covers 2 and 3. When 3 is heard again it is already applied, which leaves the count at two.
  for (const change of [2, 3, null]) hear(change);
  await endReload();
  await endReload();
  hear(3);
  expect(lists).toHaveLength(2);
});

test("a failed reload is told and tried again with the next status, but not told to the next account", async () => {
  const { hear, start, lists, mounted, endReload } = openRefresh();
  // Nothing has been heard yet, so starting asks for no list.
  start();
  hear(1);
  await endReload("Disk error");
  expect(lists).toHaveLength(1);
  // The same number works as a new attempt because the failed change was never marked as applied.
  // This second failure comes after the abort, so the banner keeps the text of the first.
  hear(1);
  mounted.abort();
  await endReload("Account changed");
  expect(lists).toHaveLength(2);
  expect(appStore.getState().banner).toBe("Failed to refresh synced data: Disk error");
});

const listed = (...ids: readonly string[]): Partial<AppState> => ({ canvases: ids.map((id) => sampleCanvas({ id })) });

// Each row gives the open canvas before the reload, what the store turns into while it runs, and
// the ids that are then opened. An empty list of ids means that `openCanvas` is not called, while
// `[null]` means that it is called without a canvas.
test.each<[string, string | null, Partial<AppState>, readonly (string | null)[]]>([
  ["the open canvas is read again", "b", listed("a", "b"), ["b"]],
  ["one that is gone makes way for the first", "b", listed("a"), ["a"]],
  ["or for none", "b", listed(), [null]],
  ["whoever has moved on stays there", "b", { ...listed("a", "b"), currentCanvasId: "a" }, []],
  ["whoever begins a new canvas stays there", null, listed("a"), []],
  ["a new device opens the first that arrives", null, { ...listed("a"), restoreCanvasWhenAvailable: true }, ["a"]],
  ["and waits until one does", null, { restoreCanvasWhenAvailable: true }, []],
])("after a sync %s", async (_, currentCanvasId, meanwhile, opened) => {
  const { hear, start, endReload } = openRefresh();
  appStore.setState({ currentCanvasId });
  start();
  hear(1);
  // Set while the lists are held back, since the reload reads the store once before them and again
  // after.
  appStore.setState(meanwhile);
  await endReload();
  expect(vi.mocked(openCanvas).mock.calls).toEqual(opened.map((id) => [id, { expectedCanvasId: currentCanvasId }]));
});
