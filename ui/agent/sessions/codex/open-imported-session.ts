import { pageStorage } from "#engine/shared/page-storage.ts";
import { sendInterfaceEvent } from "#ui/shared/interface-events.ts";
import { appStore, setBanner, setSettingsOpen } from "#ui/store/app-store.ts";
import { refreshCanvases } from "#ui/store/canvases/canvas-list.ts";
import { openCanvas, selectNode } from "#ui/store/canvases/open-canvas.ts";
import type { SessionImportResult } from "./session-history.ts";

/** Imports whose canvas is not here yet, by session. */
const imports = new Map<string, Promise<SessionImportResult>>();

interface ImportSteps {
  /** Names the session among all of all computers. */
  readonly session: string;
  readonly importSession: () => Promise<SessionImportResult>;
  /** The computer is done, and the canvas on its way. */
  readonly onImported: () => void;
  /** Aborts when the user has turned to something else. The canvas then comes with a later sync. */
  readonly signal: AbortSignal;
}

/**
 * Makes a canvas of a session and opens it. Each import makes another canvas. So one that still runs, or whose canvas did
 * not get here, is not repeated: only the way from there on is.
 */
export const openImportedSession = async (steps: ImportSteps): Promise<void> => {
  const { onImported, signal } = steps;
  const { canvasId, nodeId, warnings } = await importOnce(steps);
  signal.throwIfAborted();
  onImported();
  await fetchCanvas(canvasId, signal);
  await openCanvas(canvasId);
  // From here on the new canvas is what is on screen, and whoever asked for it may be gone.
  if (appStore.getState().currentCanvasId !== canvasId) return;
  selectNode(nodeId);
  appStore.setState({ canvasFocusRequest: { canvasId, nodeId } });
  pageStorage.setItem("mossferry.executionMode", "codex");
  sendInterfaceEvent("mossferry:codex-imported");
  setBanner(warnings.join("\n") || null);
  setSettingsOpen(false);
};

const importOnce = ({ session, importSession }: ImportSteps): Promise<SessionImportResult> => {
  const known = imports.get(session);
  if (known) return known;
  const running = importSession();
  imports.set(session, running);
  running
    .then(({ canvasId }) => untilListed(canvasId))
    .catch(() => undefined)
    .finally(() => imports.delete(session));
  return running;
};

/** Whoever waits for it may have left by then, and may delete it before the session is imported again. */
const untilListed = (canvasId: string): Promise<void> =>
  new Promise((done) => {
    const unsubscribe = appStore.subscribe(() => {
      if (!isListed(canvasId)) return;
      unsubscribe();
      done();
    });
  });

const isListed = (canvasId: string): boolean => appStore.getState().canvases.some(({ id }) => id === canvasId);

/** A sync that is paused ends without an error, and without the canvas. */
const fetchCanvas = async (canvasId: string, signal: AbortSignal): Promise<void> => {
  let reason = notHereYet;
  for (const _ of ["first try", "second try"]) {
    const { error } = await api.sync.now();
    signal.throwIfAborted();
    await refreshCanvases();
    signal.throwIfAborted();
    if (isListed(canvasId)) return;
    reason = error ?? reason;
  }
  throw new Error(reason);
};

const notHereYet =
  "会话已导入，但画布尚未同步到此设备。请稍后再点导入，不会重复创建。 / The session is imported, but its canvas has not reached this device. Press Import again later; it will not be created twice.";
