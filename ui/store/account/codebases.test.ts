/*
 * Tests the way of an online repository through the store: imported, pending for the next message,
 * active on a canvas once sent, and removed. The store and its actions are real, on top of a held
 * engine whose attachment and codebase calls are replaced here. Imports stay open until a test
 * reports progress or ends them, which lets it switch canvases or start another import meanwhile.
 * Most checks compare `shown`, the active repositories followed by the pending ones.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { CodebaseImportPhase, CodebaseWorkspaceView } from "#engine/context/codebase/codebase-records.ts";
import type { CodebaseIntake } from "#engine/host/api/data/attachment-api.ts";
import { appStore } from "../app-store.ts";
import { createCanvas, init } from "../canvases/canvas-list.ts";
import { openCanvas } from "../canvases/open-canvas.ts";
import { send } from "../sending/send-message.ts";
import { settle } from "../testing/held-calls.ts";
import { messageSaying, openHeldEngine } from "../testing/held-engine.ts";
import { importOnlineCodebase, removeCodebase } from "./codebases.ts";

const codebaseNamed = (id: string): CodebaseWorkspaceView => ({
  id,
  name: id,
  kind: "online",
  source: `https://github.com/tidewater/${id}`,
  available: true,
});
const [ferry, tide] = [codebaseNamed("ferry"), codebaseNamed("tide")];

const state = appStore.getState;
const shown = () => [state().activeCodebases, state().pendingCodebases];

/**
 * The two ends of an import that the test holds: `report` passes progress to the store, `end`
 * delivers the result.
 */
interface RunningImport {
  readonly report: (progress: CodebaseImportPhase) => void;
  readonly end: (intake: CodebaseIntake) => void;
}

/** By address. */
const imports = new Map<string, RunningImport>();
const listForCanvas = vi.fn();
const detachFromCanvas = vi.fn();
const releaseWorkspace = vi.fn();

beforeEach(async () => {
  await openHeldEngine();
  imports.clear();
  // The reset also drops one-time rejections and results set by an earlier test. An empty list is
  // then the answer, so a canvas has no repositories unless a test says so.
  for (const call of [listForCanvas, detachFromCanvas, releaseWorkspace]) call.mockReset().mockResolvedValue([]);
  const readOnlineCodebase = (address: string, report: RunningImport["report"]) =>
    new Promise<CodebaseIntake>((end) => imports.set(address, { report, end }));
  // Has to come before `init`, so that loading the canvases already meets these calls.
  Object.assign(api, {
    attachment: { readOnlineCodebase },
    codebase: { listForCanvas, detachFromCanvas, releaseWorkspace },
  });
  await init();
});

const importNow = async (workspace: CodebaseWorkspaceView, created = true): Promise<void> => {
  // The import reaches the engine call before its first wait, so its entry is in `imports` as soon
  // as this returns.
  const importing = importOnlineCodebase(workspace.source);
  imports.get(workspace.source)?.end({ workspace, errors: [], created });
  await importing;
};

test("a repository waits for the next message, and the canvas uses it from then on", async () => {
  await importNow(ferry);
  // The same id is already pending, so the second import adds nothing.
  await importNow(ferry, false);
  expect(shown()).toEqual([[], [ferry]]);
  const engineSend = vi.spyOn(api.node, "send");
  await send({ ...messageSaying("Why?"), codebases: [ferry] });
  expect(engineSend.mock.calls).toMatchObject([[{ codebaseIds: ["ferry"] }]]);
  expect(shown()).toEqual([[ferry], []]);

  // Opening "sea" again keeps the pending "tide", whereas turning to "sky" drops it. The active
  // list follows what the engine gives for the canvas.
  await importNow(tide);
  listForCanvas.mockResolvedValue([ferry]);
  await openCanvas("sea");
  expect(shown()).toEqual([[ferry], [tide]]);
  listForCanvas.mockResolvedValue([]);
  await openCanvas("sky");
  expect(shown()).toEqual([[], []]);
});

// With no canvas open, the repository waits until sending creates one, and must then be active
// there and no longer pending.
test("a repository that waits on the empty screen goes with the message that makes a canvas", async () => {
  await createCanvas();
  await importNow(ferry);
  await send({ ...messageSaying("Why?"), codebases: [ferry] });
  await settle();
  expect(shown()).toEqual([[ferry], []]);
});

test("the newest import shows how far it is, and each brings its repository", async () => {
  const importing = [ferry, tide].map(({ source }) => importOnlineCodebase(source));
  // The store shows the request of "tide", which began last, so progress of "ferry" is ignored and
  // the phase stays "connecting".
  imports.get(ferry.source)?.report({ phase: "cloning" });
  expect(state().onlineCodebaseImport).toMatchObject({ source: tide.source, progress: { phase: "connecting" } });
  // Beginning the second import did not outdate the first: "ferry" is still added, and its end
  // leaves the display of "tide" alone.
  imports.get(ferry.source)?.end({ workspace: ferry, errors: [], created: true });
  await importing[0];
  imports.get(tide.source)?.report({ phase: "finalizing" });
  expect(state().onlineCodebaseImport).toMatchObject({ progress: { phase: "finalizing" } });
  imports.get(tide.source)?.end({ workspace: tide, errors: [], created: true });
  await importing[1];
  expect([state().onlineCodebaseImport, state().pendingCodebases]).toEqual([null, [ferry, tide]]);
});

test("what comes when the user has turned to another canvas is let go, unless it was here before", async () => {
  const importing = [ferry, tide].map(({ source }) => importOnlineCodebase(source));
  // Turning away makes both imports unwanted. "ferry" was created by its import, so it is
  // released; "tide" existed before, and releasing it could take it from wherever else it is used.
  await openCanvas("sky");
  imports.get(ferry.source)?.end({ workspace: ferry, errors: [], created: true });
  imports.get(tide.source)?.end({ workspace: tide, errors: [], created: false });
  await Promise.all(importing);
  expect(releaseWorkspace.mock.calls).toEqual([["ferry"]]);
  expect(shown()).toEqual([[], []]);
});

test("the banner says why an import or a removal failed", async () => {
  const importing = importOnlineCodebase("nowhere");
  // A result without a workspace is a failure that does not throw: its errors become the banner,
  // and the import is no longer shown.
  imports.get("nowhere")?.end({ workspace: null, errors: ["在线仓库地址格式无效"], created: false });
  await importing;
  expect(state()).toMatchObject({ banner: "在线仓库地址格式无效", onlineCodebaseImport: null });

  await importNow(ferry);
  // The start of the new import has cleared the old message.
  expect(state().banner).toBeNull();
  // The engine is asked first and the store changed after it. So the failed release leaves "ferry"
  // pending, and the second attempt can remove it.
  releaseWorkspace.mockRejectedValueOnce(new Error("locked"));
  await removeCodebase("ferry");
  expect([state().banner, shown()]).toEqual(["locked", [[], [ferry]]]);
  await removeCodebase("ferry");
  expect(shown()).toEqual([[], []]);

  // "ferry" is now active instead of pending, so removal detaches it from the open canvas "sea"
  // and takes over the list that the engine returns.
  appStore.setState({ activeCodebases: [ferry, tide] });
  detachFromCanvas.mockResolvedValue([tide]);
  await removeCodebase("ferry");
  expect(detachFromCanvas.mock.calls).toEqual([["sea", "ferry"]]);
  expect(shown()).toEqual([[tide], []]);
});
