/*
 * Fills the store when an account starts and keeps its list of canvases in step with the engine
 * afterwards. Whole lists come in through refreshCanvases and single canvases through
 * applyCanvasUpdate. Both compare updatedAt, so that an older answer does not replace a newer
 * canvas, and both sort the newest first. Start and refresh take the session before they wait and
 * stop when it has ended, which keeps the answers for one account out of the next.
 */
import { pickText } from "#engine/language/language-store.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { dropPendingCodebases } from "../account/codebases.ts";
import { refreshAllProviderModels } from "../account/provider-actions.ts";
import { activityInboxStore } from "../activity/activity-inbox-store.ts";
import type { AppState, Canvas } from "../app-state.ts";
import { appStore, setBanner, setSettingsOpen } from "../app-store.ts";
import { cleanErrorMessage } from "../error-text.ts";
import { readLastCanvas } from "../local-memory.ts";
import { type StoreSession, storeSession } from "../store-session.ts";
import { shareStructure } from "../structural-sharing.ts";
import { openCanvas } from "./open-canvas.ts";
import { refreshUnreadNodes } from "./read-state.ts";

/**
 * Fills the store with the account on screen and opens the canvas that was open last. Messages that are still on their way
 * are to be there by then: `resume` puts them there. Calls share a run.
 */
export const init = (resume = async (): Promise<void> => undefined): Promise<void> => {
  const session = storeSession();
  // The run hangs on the session, so a caller who comes during it gets the same promise and its
  // own `resume` is not used. Clearing it at the end, also after a failure, lets a later call load
  // anew.
  session.initRun ??= loadAccount(session, resume).finally(() => {
    session.initRun = null;
  });
  return session.initRun;
};

const loadAccount = async (session: StoreSession, resume: () => Promise<void>): Promise<void> => {
  // If one of the three fails, the whole start fails before anything is written to the store.
  const [canvases, providers, settings] = await Promise.all([
    api.canvas.list(),
    api.provider.list(),
    api.settings.get(),
  ]);
  if (session.ended) return;
  appStore.setState({ canvases, providers, settings, restoreCanvasWhenAvailable: canvases.length === 0 });
  // Not awaited, so the canvas need not wait for the model lists, and a failure here does not stop
  // the start.
  refreshAllProviderModels().catch((error) => console.warn("启动时刷新模型目录失败，保留缓存", error));
  await attemptAction("继续发送消息", resume);
  // `resume` may have taken a while, so the account is checked again before a canvas is opened.
  if (session.ended) return;
  const lastCanvasId = readLastCanvas();
  const canvas = canvases.find(({ id }) => id === lastCanvasId) ?? canvases[0];
  if (canvas) await openCanvas(canvas.id);
  if (canvas && !session.ended) await refreshUnreadNodes();
  if (providers.length === 0 && !session.ended) setSettingsOpen(true);
};

export const refreshCanvases = async (): Promise<void> => {
  const session = storeSession();
  // Of refreshes that overlap, only the one begun last may write its list.
  const isNewest = session.canvasListRequests.begin();
  const listed = await api.canvas.list();
  if (session.ended || !isNewest()) return;
  // Read after the wait, so that the merge sees titles that arrived while the list was on its way.
  const state = appStore.getState();
  const canvases = mergeCanvasList(state, listed);
  const ids = new Set(canvases.map(({ id }) => id));
  for (const { id } of state.canvases) if (!ids.has(id)) activityInboxStore.removeCanvas(id);
  appStore.setState({ canvases });
  await refreshUnreadNodes();
};

/** An event may have overtaken the list, as that of a new title does. */
const mergeCanvasList = ({ canvases, pendingNodeDeletes }: AppState, listed: readonly Canvas[]): readonly Canvas[] => {
  // The engine's list decides which canvases exist, except those whose deletion is still waiting,
  // and updatedAt decides which copy is shown. Held at 20 against listed at 15, the held one
  // stays.
  const heldById = new Map(canvases.map((canvas) => [canvas.id, canvas]));
  const merged = listed
    .filter(({ id }) => !pendingNodeDeletes.some(({ canvasId, removesCanvas }) => removesCanvas && canvasId === id))
    .map((canvas) => {
      const held = heldById.get(canvas.id);
      // At equal times the listed copy wins. A failed switch relies on that: it changed the held
      // canvas but not its updatedAt, so the refresh puts the saved value back.
      return held && held.updatedAt > canvas.updatedAt ? held : canvas;
    });
  return shareStructure(canvases, newestFirst(merged));
};

/** A canvas that is not in the list enters it with the next refresh. */
export const applyCanvasUpdate = (update: Canvas): void => {
  const { canvases } = appStore.getState();
  // An update that is as old as the held canvas, or older, finds no index and is dropped, as is
  // one for an unknown canvas.
  const index = canvases.findIndex(({ id, updatedAt }) => id === update.id && updatedAt < update.updatedAt);
  if (index >= 0) appStore.setState({ canvases: newestFirst(canvases.with(index, update)) });
};

const newestFirst = (canvases: readonly Canvas[]): readonly Canvas[] =>
  canvases.toSorted((one, other) => other.updatedAt - one.updatedAt);

/** Shows the empty screen, with what was begun there. The canvas itself comes into being with its first message. */
export const createCanvas = async (): Promise<void> => {
  // Has to come before openCanvas(null), which clears currentCanvasId. Asked for on the empty
  // screen, the repositories picked there stay.
  if (appStore.getState().currentCanvasId !== null) appStore.setState(dropPendingCodebases(storeSession()));
  await openCanvas(null);
  // Counts up even when the empty screen was already showing, so the composer starts over each
  // time.
  appStore.setState(({ composerResetTick }) => ({ composerResetTick: composerResetTick + 1 }));
};

export const untitledCanvas = (): string => pickText("未命名画布", "Untitled canvas");

export const renameCanvas = async (canvasId: string, title: string): Promise<void> => {
  await api.canvas.rename(canvasId, title.trim() || untitledCanvas());
  await refreshCanvases();
};

/**
 * The save is already under way when flipSwitch gets its promise. The store still changes in the
 * same turn, before any answer can arrive.
 */
export const setCanvasWebSearch = (canvasId: string, webSearch: boolean): Promise<void> =>
  flipSwitch(canvasId, { webSearch }, api.canvas.setWebSearch(canvasId, webSearch));

export const setCanvasResponseMedia = (canvasId: string, responseMediaEnabled: boolean): Promise<void> =>
  flipSwitch(canvasId, { responseMediaEnabled }, api.canvas.setResponseMedia(canvasId, responseMediaEnabled));

export const setCanvasThinking = (canvasId: string, thinkingEnabled: boolean): Promise<void> =>
  flipSwitch(canvasId, { thinkingEnabled }, api.canvas.setThinking(canvasId, thinkingEnabled));

/** The switch moves at once, and back when the save fails. */
const flipSwitch = async (canvasId: string, change: Partial<Canvas>, saved: Promise<Canvas>): Promise<void> => {
  const session = storeSession();
  appStore.setState(({ canvases }) => ({
    canvases: canvases.map((canvas) => (canvas.id === canvasId ? { ...canvas, ...change } : canvas)),
  }));
  try {
    applyCanvasUpdate(await saved);
  } catch (error) {
    // The store is corrected first and the banner comes after. A refresh that fails too is
    // ignored, so that the banner names the error of the save.
    if (!session.ended) await refreshCanvases().catch(() => undefined);
    if (!session.ended) setBanner(cleanErrorMessage(error));
  }
};
