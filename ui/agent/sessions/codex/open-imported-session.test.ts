/*
 * Checks that pressing import again does not make a second canvas while the first is still on its
 * way. A fake sync decides whether the canvas "summer" arrives, and a mock counts how often the
 * computer is really asked to import. The tests steer the cloud or abort the signal between
 * presses, then compare that count with what the store shows.
 */
import { expect, test, vi } from "vitest";
import { sampleCanvas, sampleNode } from "#engine/store/testing/sample-records.ts";
import { appStore } from "#ui/store/app-store.ts";
import { init, refreshCanvases } from "#ui/store/canvases/canvas-list.ts";
import { openHeldEngine } from "#ui/store/testing/held-engine.ts";
import { openImportedSession } from "./open-imported-session.ts";

/** The cloud brings the canvas with a sync that does not fail, unless sync is paused. */
const openPhone = async () => {
  const { repository } = await openHeldEngine();
  const cloud = { error: null as string | null, isPaused: false };
  // Stands in for the sync of the app. The canvas and its node are written only if there is
  // neither an error nor a pause; a paused sync returns no error and brings nothing.
  const now = async () => {
    if (cloud.error === null && !cloud.isPaused) {
      await repository.mutate((state) => ({
        state: {
          ...state,
          canvases: [...state.canvases, sampleCanvas({ id: "summer" })],
          nodes: [...state.nodes, sampleNode({ id: "last", canvasId: "summer" })],
        },
        result: undefined,
      }));
    }
    return { pulledChanges: false, error: cloud.error };
  };
  // `openImportedSession` reaches sync through the global `api`, so the fake has to be put there.
  Object.assign(api, { sync: { now } });
  await init();
  const importSession = vi.fn(async () => ({ canvasId: "summer", nodeId: "last", warnings: ["Without pictures"] }));
  const leaving = new AbortController();
  // The map of running imports belongs to the module and outlives a test. A fixed name could meet
  // an entry that an earlier test left behind.
  const session = crypto.randomUUID();
  const press = () =>
    openImportedSession({ session, importSession, onImported: () => undefined, signal: leaving.signal });
  const shown = () => {
    const { currentCanvasId, selectedNodeId, banner } = appStore.getState();
    return [currentCanvasId, selectedNodeId, banner];
  };
  return { cloud, importSession, press, shown, leaving };
};

// The first press fails with the error of the sync, the second with the message for a canvas that
// is late. Both leave "sea" open. The third goes on from the same import, so the count is still 1.
// With the canvas listed the import is forgotten, and a fourth press makes it 2.
test("a session that is imported is not imported again because its canvas is late", async () => {
  const { cloud, importSession, press, shown } = await openPhone();
  cloud.error = "No network";
  await expect(press()).rejects.toThrow("No network");
  Object.assign(cloud, { error: null, isPaused: true });
  await expect(press()).rejects.toThrow("its canvas has not reached this device");
  expect(shown()).toEqual(["sea", "moon", null]);

  cloud.isPaused = false;
  await press();
  expect(shown()).toEqual(["summer", "last", "Without pictures"]);
  expect(importSession).toHaveBeenCalledTimes(1);
  await press();
  expect(importSession).toHaveBeenCalledTimes(2);
});

test("who has turned to something else is left there, and comes back to the same import", async () => {
  const { importSession, press, shown, leaving } = await openPhone();
  const ends = Promise.withResolvers<Awaited<ReturnType<typeof importSession>>>();
  importSession.mockReturnValueOnce(ends.promise);
  const opening = press();
  // This second press joins the pending import and is rejected as well; without the catch that
  // would be an unhandled rejection.
  void press().catch(() => undefined);
  // Aborting before the import resolves makes the check right after it throw, ahead of any sync or
  // change of canvas.
  leaving.abort(new Error("left"));
  ends.resolve({ canvasId: "summer", nodeId: "last", warnings: [] });
  await expect(opening).rejects.toThrow("left");
  expect([shown()[0], importSession.mock.calls.length]).toEqual(["sea", 1]);
});

test("once the canvas of an import that was left has come, the next import makes another", async () => {
  const { importSession, press, leaving } = await openPhone();
  leaving.abort(new Error("left"));
  await expect(press()).rejects.toThrow("left");
  // The press was stopped before its own sync, so the canvas has to be brought and listed by hand.
  // Being listed ends the remembered import, and deleting the canvas afterwards does not bring it
  // back.
  await api.sync.now();
  await refreshCanvases();
  await api.canvas.delete("summer");
  await refreshCanvases();
  await expect(press()).rejects.toThrow("left");
  expect(importSession).toHaveBeenCalledTimes(2);
});
