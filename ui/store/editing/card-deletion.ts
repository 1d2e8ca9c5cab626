/*
 * Deletes a card and its subtree in two stages. The engine first stages the deletion under a
 * token, and the cards are hidden by an entry in `pendingNodeDeletes` while they stay in `nodes`;
 * a timer on the session later carries it out. An undo, or a final delete that fails, asks the
 * engine to cancel, and its answer decides between showing the cards again and loading the synced
 * state. The entry's `busy` field keeps undo and finalization apart. Answers that arrive after the
 * session has ended are not written to the state.
 */
import { pickText } from "#engine/language/language-store.ts";
import { warnActionFailed } from "#engine/shared/attempt-action.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { activityInboxStore } from "../activity/activity-inbox-store.ts";
import type { AppState, Card, PendingNodeDelete } from "../app-state.ts";
import { appStore, setBanner } from "../app-store.ts";
import { refreshCanvases } from "../canvases/canvas-list.ts";
import { leaveCanvas, openCanvas, selectNode } from "../canvases/open-canvas.ts";
import { refreshUnreadNodes } from "../canvases/read-state.ts";
import { knownCards } from "../cards/pending-delete-filter.ts";
import { hiddenByPendingDeletes, idsFrom } from "../cards/staged-subtrees.ts";
import { cleanErrorMessage } from "../error-text.ts";
import { forgetLastCanvas } from "../local-memory.ts";
import { removeUnlistedCard } from "../sending/delivery-cards.ts";
import { type StoreSession, storeSession } from "../store-session.ts";
import { canvasUndoStore, dropUndoEntry, recordUndoEntry } from "./canvas-undo.ts";

/** How long a deletion can be called off. The engine waits twice as long for it to be carried out. */
export const stagedDeleteTtl = 30_000;

/** Hides a card with all below it, and deletes them unless that is called off in time. */
export const deleteSubtree = async (nodeId: string): Promise<void> => {
  const session = storeSession();
  // Asked again after the waits below, because meanwhile the session may have ended or the card
  // may have been removed or hidden by another deletion.
  const canDelete = (): boolean => !session.ended && isShown(appStore.getState(), nodeId);
  if (canvasUndoStore.getState().busy || !canDelete()) return;
  const delivery = appStore.getState().nodes.get(nodeId)?.delivery;
  if (delivery && delivery.state !== "sent") {
    // No computer has made a card of it. While it is still on its way, it is stopped, not deleted.
    if (delivery.state === "sending") return;
    removeUnlistedCard(nodeId, session, delivery.mayHaveRun);
    // Not awaited, so a failed dismissal goes to the handler and does not reject this function.
    api.node.dismiss(nodeId).catch((error: unknown) => warnActionFailed("移除失败的消息", error));
    return;
  }
  // A card is in one deletion at most, so those below it become part of the new one.
  for (const { token } of deletionsBelow(appStore.getState(), nodeId)) {
    await undoPendingNodeDelete(token);
    // A failed undo does not reject; it leaves its entry in the list. A token that is still
    // pending therefore stops the new deletion, which would otherwise cover the same cards twice.
    // The undo may also have found the card itself gone.
    if (pendingDeletion(token) || !canDelete()) return;
  }

  // Made before the call, so that the same token can call the staging off, find the pending entry
  // and name the undo entry.
  const token = newId();
  try {
    const { stagedNodeCount } = await api.node.stageSubtreeDelete(nodeId, token);
    const card = appStore.getState().nodes.get(nodeId);
    // If the card went away or was hidden during the call, no timer would ever finish this
    // staging, so it is cancelled at the engine.
    if (card && canDelete()) hide(plannedDeletion(appStore.getState(), card, token, stagedNodeCount));
    else if (!session.ended) await api.node.cancelStagedDelete(token, nodeId).catch(() => undefined);
  } catch (error) {
    // The second of two quick presses is refused, with nothing to tell.
    if (!session.ended && !isHidden(appStore.getState(), nodeId)) setBanner(deleteFailed(error));
  }
};

const isHidden = ({ nodes, currentCanvasId, pendingNodeDeletes }: AppState, nodeId: string): boolean =>
  hiddenByPendingDeletes(nodes, currentCanvasId, pendingNodeDeletes).has(nodeId);

/**
 * Cards of a pending deletion are still in `nodes`, so being in the map is not enough to count as
 * shown.
 */
const isShown = (state: AppState, nodeId: string): boolean => state.nodes.has(nodeId) && !isHidden(state, nodeId);

/**
 * Finds the pending deletions rooted at this card or below it: with "moon" pending under "tides",
 * asking for "tides" returns the one of "moon". One that starts higher up is not found, but
 * `canDelete` has already turned such a card away as hidden.
 */
const deletionsBelow = ({ nodes, pendingNodeDeletes }: AppState, nodeId: string): readonly PendingNodeDelete[] => {
  const subtree = idsFrom(nodes, [nodeId]);
  return pendingNodeDeletes.filter(({ rootNodeId }) => subtree.has(rootNodeId));
};

/**
 * Works out the outcome as if the deletion were already in the list, so that `hide` can apply it
 * in one update.
 */
const plannedDeletion = (state: AppState, root: Card, token: string, deletedCount: number): PendingNodeDelete => {
  const { nodes, selectedNodeId, pendingNodeDeletes } = state;
  const staged = { canvasId: root.canvasId, rootNodeId: root.id };
  // Earlier deletions count as well. On a canvas with two unrelated cards, one of them pending,
  // deleting the other hides 2 of 2, so the canvas goes too.
  const hidden = hiddenByPendingDeletes(nodes, root.canvasId, [...pendingNodeDeletes, staged]);
  // No selection counts as one that stays. If the selected card is being hidden, its parent is
  // tried next, and if that is hidden or missing too, nothing is selected.
  const stays = (id: string | null): boolean => id === null || (nodes.has(id) && !hidden.has(id));
  return {
    ...staged,
    token,
    deletedCount,
    selectedBefore: selectedNodeId,
    selectedAfterDelete: [selectedNodeId, root.parentId].find(stays) ?? null,
    expiresAt: performance.now() + stagedDeleteTtl,
    busy: null,
    removesCanvas: hidden.size === nodes.size,
  };
};

const hide = (deletion: PendingNodeDelete): void => {
  const { token, canvasId, removesCanvas } = deletion;
  appStore.setState(({ pendingNodeDeletes, canvases }) => ({
    pendingNodeDeletes: [...pendingNodeDeletes, deletion],
    selectedNodeId: deletion.selectedAfterDelete,
    banner: null,
    canvases: removesCanvas ? canvases.filter(({ id }) => id !== canvasId) : canvases,
  }));
  // The token is also the id of the undo entry, which is how `dropUndoEntry(token)` finds it
  // later.
  recordUndoEntry({ kind: "delete", id: token, canvasId, removesCanvas });
  scheduleFinalize(deletion);
  if (!removesCanvas) return;
  forgetLastCanvas();
  leaveCanvas(canvasId);
};

/** Calls a deletion off. When that fails, it stays pending. */
export const undoPendingNodeDelete = async (token: string): Promise<void> => {
  const session = storeSession();
  const deletion = pendingDeletion(token);
  // An undo that is already running, or a deletion that is being finalized, makes this call return
  // without doing anything.
  if (!deletion || deletion.busy) return;
  // The timer is stopped and the deletion marked before the engine is asked, so that finalization
  // cannot start while the cancel is on its way.
  clearFinalizeTimer(token);
  markBusy(token, "undoing");
  // `allSettled` turns a rejection into a value, so one check of the session covers both outcomes.
  const [answer] = await Promise.allSettled([api.node.cancelStagedDelete(token, deletion.rootNodeId)]);
  if (session.ended) return;
  if (answer.status === "rejected") {
    // Has to come before the rescheduling, because `finalizePendingNodeDelete` turns away a
    // deletion that is busy.
    markBusy(token, null);
    setBanner(pickText("撤销失败:", "Undo failed: ") + cleanErrorMessage(answer.reason));
    // The old deadline still holds: with 12 s left and 5 s spent on the failed call, the timer
    // runs for another 7 s.
    return scheduleFinalize(deletion);
  }
  dropUndoEntry(token);
  if (answer.value.subtreeStillExists) return showAgain(deletion, null, session, { reopen: true });
  const news = pickText(
    "该方框或部分分支已在其他设备删除,已按同步结果恢复",
    "This card or some branches were deleted on another device; the synced state was restored",
  );
  await takeSyncedState(deletion, news, session);
};

/** Carries out a deletion whose time has come, and tells whether its cards were deleted. Calls share a run. */
export const finalizePendingNodeDelete = async (token: string): Promise<boolean> => {
  const session = storeSession();
  const running = session.finalizeRuns.get(token);
  // Must come before the `busy` check. A running deletion is marked busy, and a second caller
  // would get false instead of the result of the run.
  if (running) return running;
  const deletion = pendingDeletion(token);
  if (!deletion || deletion.busy) return false;
  // Called before the deadline, this only sets the timer again for the time that is left.
  if (performance.now() < deletion.expiresAt) {
    scheduleFinalize(deletion);
    return false;
  }
  const run = finalize(deletion, session).finally(() => session.finalizeRuns.delete(token));
  // No await lies between starting the run and storing it, so a second caller cannot start
  // another. The `finally` callback runs later, and so removes an entry that is already there.
  session.finalizeRuns.set(token, run);
  return run;
};

const finalize = async (deletion: PendingNodeDelete, session: StoreSession): Promise<boolean> => {
  const { token, rootNodeId, canvasId } = deletion;
  clearFinalizeTimer(token);
  markBusy(token, "finalizing");
  const [answer] = await Promise.allSettled([api.node.deleteSubtree(rootNodeId, token)]);
  if (session.ended) return false;
  if (answer.status === "rejected") {
    dropUndoEntry(token);
    await giveUp(deletion, answer.reason, session);
    return false;
  }
  // An undo that was asked for in time still brings the cards back, however long it has had to wait for its turn.
  if (!canvasUndoStore.getState().pendingUndoIds.includes(token)) dropUndoEntry(token);
  // A load of this canvas that is under way may have read the cards before they were deleted.
  session.canvasLoadRequests.outdate(canvasId);
  // The ids include cards that only the session knew, and the stores below are cleared with the
  // same set.
  const gone = removeCards(deletion, session);
  session.earlyStreamEvents.forget(gone);
  activityInboxStore.removeNodes(gone);
  // The cards are already deleted, so a failed refresh is ignored and does not change the result.
  await (deletion.removesCanvas ? refreshCanvases() : refreshUnreadNodes()).catch(() => undefined);
  return !session.ended;
};

/** After a deletion that could not be carried out. */
const giveUp = async (deletion: PendingNodeDelete, failure: unknown, session: StoreSession): Promise<void> => {
  const answer = await api.node.cancelStagedDelete(deletion.token, deletion.rootNodeId).catch(() => null);
  if (session.ended) return;
  // When the cancel fails as well, nothing is known about the cards, and they are taken to exist
  // still. With `reopen` false, a user who is on another canvas by now stays there.
  if (answer?.subtreeStillExists ?? true) return showAgain(deletion, deleteFailed(failure), session, { reopen: false });
  const news = pickText(
    "该方框或部分分支已在其他设备删除",
    "This card or some branches were deleted on another device",
  );
  await takeSyncedState(deletion, news, session);
};

/** The cards are all still there. Their canvas, if it went with them, takes the place of another only with `reopen`. */
const showAgain = async (
  { token, canvasId, selectedBefore, selectedAfterDelete, removesCanvas }: PendingNodeDelete,
  banner: string | null,
  session: StoreSession,
  { reopen }: { readonly reopen: boolean },
): Promise<void> => {
  appStore.setState((state) => {
    const pendingNodeDeletes = state.pendingNodeDeletes.filter((deletion) => deletion.token !== token);
    // The selection is left alone if the user has moved to another canvas or selected something
    // else since. If the deletion moved it from "moon" to "tides" and "tides" is still selected,
    // "moon" gets it back.
    if (state.currentCanvasId !== canvasId || state.selectedNodeId !== selectedAfterDelete) {
      return { pendingNodeDeletes, banner };
    }
    // Checked against the shortened list, since the old one would still hide the card. Another
    // pending deletion may hide it even so, and then nothing is selected.
    const isBack = selectedBefore !== null && isShown({ ...state, pendingNodeDeletes }, selectedBefore);
    return { pendingNodeDeletes, banner, selectedNodeId: isBack ? selectedBefore : null };
  });
  if (!removesCanvas) return;
  await refreshOrTell(session, async () => {
    await refreshCanvases();
    // Without `reopen`, the canvas is opened only if no other is open.
    if (session.ended || !(reopen || appStore.getState().currentCanvasId === null)) return;
    await openCanvas(canvasId);
    if (selectedBefore !== null && appStore.getState().nodes.has(selectedBefore)) selectNode(selectedBefore);
  });
};

/** The cards have changed meanwhile: what is left of them is for the engine to say. */
const takeSyncedState = async (deletion: PendingNodeDelete, banner: string, session: StoreSession): Promise<void> => {
  const { canvasId, removesCanvas } = deletion;
  // The whole subtree goes, even cards that may have survived; a load of the canvas brings back
  // what the engine still has.
  removeCards(deletion, session);
  setBanner(banner);
  await refreshOrTell(session, () =>
    removesCanvas ? refreshCanvases() : openCanvas(canvasId, { expectedCanvasId: canvasId }),
  );
};

/**
 * Never rejects on a failed refresh: the error ends in the banner, or is dropped if the session is
 * over.
 */
const refreshOrTell = (session: StoreSession, refresh: () => Promise<void>): Promise<void> =>
  refresh().catch((error: unknown) => {
    const prefix = pickText(
      "方框同步状态已变化,且刷新画布失败:",
      "The card’s sync state changed and the canvas could not be refreshed: ",
    );
    if (!session.ended) setBanner(prefix + cleanErrorMessage(error));
  });

/** Takes the deletion and its cards out of the state in one step, so that they never show again. Returns their ids. */
const removeCards = (
  { token, rootNodeId }: PendingNodeDelete,
  { unlistedCards }: StoreSession,
): ReadonlySet<string> => {
  const state = appStore.getState();
  // The ids are collected before anything is forgotten, or unlisted cards below the root would be
  // missed.
  const gone = idsFrom(knownCards(state, unlistedCards.values()), [rootNodeId]);
  unlistedCards.forget(gone);
  // Returns the same map when it holds none of the ids, so that a comparison by reference sees no
  // change.
  const remaining = <Value>(map: ReadonlyMap<string, Value>): ReadonlyMap<string, Value> =>
    [...gone].some((id) => map.has(id)) ? new Map([...map].filter(([id]) => !gone.has(id))) : map;
  appStore.setState({
    pendingNodeDeletes: state.pendingNodeDeletes.filter((deletion) => deletion.token !== token),
    nodes: remaining(state.nodes),
    unreadNodeCanvasIds: remaining(state.unreadNodeCanvasIds),
    selectedNodeId: state.selectedNodeId !== null && gone.has(state.selectedNodeId) ? null : state.selectedNodeId,
  });
  return gone;
};

export const pendingDeletion = (token: string): PendingNodeDelete | undefined =>
  appStore.getState().pendingNodeDeletes.find((deletion) => deletion.token === token);

/**
 * Replaces the entry with a copy, so a `deletion` that a caller already holds keeps its old `busy`
 * value. An unknown token changes nothing.
 */
const markBusy = (token: string, busy: PendingNodeDelete["busy"]): void =>
  appStore.setState(({ pendingNodeDeletes }) => ({
    pendingNodeDeletes: pendingNodeDeletes.map((deletion) =>
      deletion.token === token ? { ...deletion, busy } : deletion,
    ),
  }));

const scheduleFinalize = ({ token, expiresAt }: PendingNodeDelete): void => {
  clearFinalizeTimer(token);
  // Both times come from `performance.now()`, so a change of the system clock does not shift the
  // deadline. A deadline that has passed gives a negative delay, and the timer fires as soon as it
  // can.
  const timer = setTimeout(() => void finalizePendingNodeDelete(token), expiresAt - performance.now());
  storeSession().finalizeTimers.set(token, timer);
};

export const clearFinalizeTimer = (token: string): void => {
  const { finalizeTimers } = storeSession();
  // An unknown token gives undefined, which `clearTimeout` ignores.
  clearTimeout(finalizeTimers.get(token));
  finalizeTimers.delete(token);
};

const deleteFailed = (error: unknown): string => pickText("删除失败:", "Delete failed: ") + cleanErrorMessage(error);
