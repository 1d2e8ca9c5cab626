import { createStore } from "zustand";
import type { CardPlacement } from "#engine/store/repository/card-operations.ts";
import type { PendingNodeDelete } from "../app-state.ts";

export interface CanvasUndoState {
  /** Oldest first. */
  readonly entries: readonly CanvasUndoEntry[];
  /** An undo waits or runs. */
  readonly busy: boolean;
  readonly pendingUndoIds: readonly string[];
}

export type CanvasUndoEntry = PositionsUndoEntry | DeleteUndoEntry;

export interface PositionsUndoEntry {
  readonly kind: "positions";
  readonly id: string;
  readonly canvasId: string;
  /** With a size only where the change set one. */
  readonly before: readonly CardPlacement[];
}

export interface DeleteUndoEntry extends Pick<PendingNodeDelete, "canvasId" | "removesCanvas"> {
  readonly kind: "delete";
  /** The deletion's token. */
  readonly id: string;
}

const empty: CanvasUndoState = { entries: [], busy: false, pendingUndoIds: [] };

/** The moves, sizes and deletions that can be taken back. `undoCanvasAction` walks them. */
export const canvasUndoStore = createStore(() => empty);

/** What the next undo takes back. On the empty screen that is the deletion which emptied it. */
export const latestUndoEntry = (
  { entries, pendingUndoIds }: CanvasUndoState,
  openCanvasId: string | null,
): CanvasUndoEntry | undefined =>
  entries.findLast(
    (entry) =>
      !pendingUndoIds.includes(entry.id) &&
      (openCanvasId === null ? entry.kind === "delete" && entry.removesCanvas : entry.canvasId === openCanvasId),
  );

export const recordUndoEntry = (entry: CanvasUndoEntry): void =>
  canvasUndoStore.setState(({ entries }) => ({ entries: [...entries, entry] }));

export const dropUndoEntry = (entryId: string): void =>
  canvasUndoStore.setState(({ entries }) => ({ entries: entries.filter(({ id }) => id !== entryId) }));

export const dropCanvasUndoEntries = (canvasId: string): void =>
  canvasUndoStore.setState(({ entries }) => ({ entries: entries.filter((entry) => entry.canvasId !== canvasId) }));

export const resetCanvasUndo = (): void => canvasUndoStore.setState(empty);
