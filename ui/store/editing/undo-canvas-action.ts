/*
 * Undoes the latest entry of the current canvas, be it moved or resized cards or a deletion. A
 * press marks its entry as pending at once, and the work then waits its turn in the session's
 * queue of undos. Positions are written back and shown again; a deletion is called off while it is
 * still pending, or else its cards are restored by token. After each wait for the engine the
 * session is checked, so that the outcome for one account does not touch the screen of the next.
 */
import { messageOf } from "#engine/shared/errors.ts";
import { activityInboxStore } from "../activity/activity-inbox-store.ts";
import type { Card } from "../app-state.ts";
import { appStore, setBanner } from "../app-store.ts";
import { refreshCanvases } from "../canvases/canvas-list.ts";
import { openCanvas } from "../canvases/open-canvas.ts";
import { type StoreSession, storeSession } from "../store-session.ts";
import {
  type CanvasUndoEntry,
  canvasUndoStore,
  type DeleteUndoEntry,
  dropUndoEntry,
  latestUndoEntry,
  type PositionsUndoEntry,
} from "./canvas-undo.ts";
import { finalizePendingNodeDelete, pendingDeletion, undoPendingNodeDelete } from "./card-deletion.ts";
import { placeCards } from "./card-geometry.ts";

/** An undo that fails makes those behind it give up: each was asked for with the one before in mind. */
let failures = 0;

/** Takes back the last move, size or deletion. Presses in a row walk back one after the other. */
export const undoCanvasAction = async (): Promise<void> => {
  const session = storeSession();
  const entry = latestUndoEntry(canvasUndoStore.getState(), appStore.getState().currentCanvasId);
  if (!entry) return;
  // Two presses in a row both note 0 here. If the first one's undo fails, the count is 1 when the
  // second gets its turn, and it gives up. A press made after that notes 1 and runs.
  const failuresBefore = failures;
  setPendingUndos([...canvasUndoStore.getState().pendingUndoIds, entry.id]);
  await session.undos(async () => {
    // The empty task holds the undo back until the geometry saves have come to it, so that a save
    // asked for earlier does not land on top of the positions written back.
    await session.geometrySaves(async () => undefined);
    const isWanted = failures === failuresBefore && canvasUndoStore.getState().entries.includes(entry);
    if (isWanted && !(await undo(entry, session))) failures += 1;
    // The list is read anew, since further presses may have added their ids during the wait.
    setPendingUndos(canvasUndoStore.getState().pendingUndoIds.filter((id) => id !== entry.id));
  });
};

const setPendingUndos = (pendingUndoIds: readonly string[]): void =>
  canvasUndoStore.setState({ pendingUndoIds, busy: pendingUndoIds.length > 0 });

/** Tells whether it went well. */
const undo = async (entry: CanvasUndoEntry, session: StoreSession): Promise<boolean> => {
  try {
    await (entry.kind === "positions" ? undoPositions(entry, session) : undoDeletion(entry, session));
  } catch (error) {
    // In a session that has ended, a failure shows no banner and passes as success. The count
    // outlives sessions, so it must not rise for an account that has left.
    if (!session.ended) setBanner(messageOf(error));
    return session.ended;
  }
  // A deletion that is still pending was neither called off nor completed. Its entry stays for
  // another press.
  if (pendingDeletion(entry.id)) return false;
  dropUndoEntry(entry.id);
  return true;
};

const undoPositions = async ({ canvasId, before }: PositionsUndoEntry, session: StoreSession): Promise<void> => {
  await api.canvas.setPositions(canvasId, before);
  if (session.ended) return;
  // A load begun before the undo may still bring the old positions, so it is outdated before the
  // cards are placed.
  session.canvasLoadRequests.outdate(canvasId);
  placeCards(before);
};

const undoDeletion = async ({ id: token, canvasId, removesCanvas }: DeleteUndoEntry, session: StoreSession) => {
  const pending = pendingDeletion(token);
  // Until it is being finalized, a deletion can simply be called off. Once it is, it has to be
  // completed first, and its cards are then restored like those of any finished one.
  if (pending && pending.busy !== "finalizing") return undoPendingNodeDelete(token);
  if (pending && !(await finalizePendingNodeDelete(token))) return;
  dropUndoEntry(token);
  const cards = await api.node.restoreDeleted(token);
  if (session.ended) return;
  restoreDeletedCanvasNodes(canvasId, cards, session);
  await refreshCanvases();
  if (removesCanvas && !session.ended) await openCanvas(canvasId);
};

const restoreDeletedCanvasNodes = (canvasId: string, cards: readonly Card[], session: StoreSession): void => {
  session.canvasLoadRequests.outdate(canvasId);
  activityInboxStore.restore(
    canvasId,
    cards.map(({ id }) => id),
  );
  const { currentCanvasId, nodes } = appStore.getState();
  if (currentCanvasId !== canvasId) return;
  // A card that is already on screen wins over its restored copy. The sort by age matters because
  // a map keeps the order of insertion.
  const all = [...nodes.values(), ...cards.filter(({ id }) => !nodes.has(id))];
  const oldestFirst = all.sort((one, other) => one.createdAt - other.createdAt);
  appStore.setState({ nodes: new Map(oldestFirst.map((card) => [card.id, card])) });
};
