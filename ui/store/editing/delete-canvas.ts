/*
 * Deletes a whole canvas once the pending deletions of its cards are settled. The engine is asked
 * before the canvas is cleared from the state, so a refusal rejects to the caller and the canvas
 * stays listed. After that there is no way back: the canvas is forgotten, another is opened if it
 * was the open one, and a failure to refresh only sets the banner.
 */
import { pickText } from "#engine/language/language-store.ts";
import { activityInboxStore } from "../activity/activity-inbox-store.ts";
import type { PendingNodeDelete } from "../app-state.ts";
import { appStore, setBanner } from "../app-store.ts";
import { refreshCanvases } from "../canvases/canvas-list.ts";
import { leaveCanvas, openCanvas } from "../canvases/open-canvas.ts";
import { cleanErrorMessage } from "../error-text.ts";
import { type StoreSession, storeSession } from "../store-session.ts";
import { dropCanvasUndoEntries, dropUndoEntry } from "./canvas-undo.ts";
import { clearFinalizeTimer, finalizePendingNodeDelete } from "./card-deletion.ts";

/** For good. Fails only when the canvas is still there. */
export const deleteCanvas = async (canvasId: string): Promise<void> => {
  const session = storeSession();
  const deletions = appStore.getState().pendingNodeDeletes.filter((deletion) => deletion.canvasId === canvasId);
  await Promise.all(deletions.map(settleDeletion));
  if (session.ended) return;
  await api.canvas.delete(canvasId);
  if (session.ended) return;
  // Read before `forgetCanvas`, which leaves the canvas and so changes the answer.
  const wasOpen = appStore.getState().currentCanvasId === canvasId;
  forgetCanvas(canvasId, session);
  try {
    if (wasOpen) await openAnotherCanvas(session);
    if (!session.ended) await refreshCanvases();
  } catch (error) {
    const prefix = pickText("画布已删除，但刷新界面失败：", "Canvas deleted, but refreshing the view failed: ");
    if (!session.ended) setBanner(prefix + cleanErrorMessage(error));
  }
};

/** A deletion of some of its cards is seen to its end if it has begun, and else called off. */
const settleDeletion = async ({ token, rootNodeId, busy }: PendingNodeDelete): Promise<void> => {
  // Joins the run that is already going, because `finalizePendingNodeDelete` shares its promise
  // between callers.
  if (busy === "finalizing") return void (await finalizePendingNodeDelete(token));
  clearFinalizeTimer(token);
  dropUndoEntry(token);
  // A refused cancel is ignored and the entry removed all the same, as the canvas is about to be
  // deleted.
  await api.node.cancelStagedDelete(token, rootNodeId).catch(() => undefined);
  appStore.setState(({ pendingNodeDeletes }) => ({
    pendingNodeDeletes: pendingNodeDeletes.filter((deletion) => deletion.token !== token),
  }));
};

const forgetCanvas = (canvasId: string, session: StoreSession): void => {
  leaveCanvas(canvasId);
  // A list that was asked for before the deletion may still name this canvas.
  session.canvasListRequests.invalidate();
  session.unlistedCards.forgetCanvas(canvasId);
  dropCanvasUndoEntries(canvasId);
  activityInboxStore.removeCanvas(canvasId);
  // `unreadNodeCanvasIds` leads from card to canvas, so its entries are filtered by value, not by
  // key.
  appStore.setState(({ canvases, unreadNodeCanvasIds }) => ({
    canvases: canvases.filter(({ id }) => id !== canvasId),
    unreadNodeCanvasIds: new Map([...unreadNodeCanvasIds].filter(([, on]) => on !== canvasId)),
  }));
};

/** The one that changed last, unless the user has already asked for one. */
const openAnotherCanvas = async ({ canvasLoadRequests }: StoreSession): Promise<void> => {
  // The deleted canvas has already left the list. If it was the last one, nothing is opened.
  const [newest] = appStore.getState().canvases;
  if (newest && canvasLoadRequests.activeCanvasId === null) await openCanvas(newest.id);
};
