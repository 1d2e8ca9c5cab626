/*
 * Moves and resizes cards on the open canvas, one at a time or as a whole arrangement, along a
 * single path. That path drops placements that change nothing, records one undo entry for the
 * rest, updates the state and then writes through the session's `geometrySaves`. Because the state
 * changes before the write, a failure has to be rolled back, and only for cards that still stand
 * where this move put them.
 */
import { messageOf } from "#engine/shared/errors.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { isSameData } from "#engine/shared/plain-data.ts";
import type { Position, Size } from "#engine/store/records/workspace-state.ts";
import type { CardPlacement } from "#engine/store/repository/card-operations.ts";
import type { Card } from "../app-state.ts";
import { appStore, setBanner } from "../app-store.ts";
import { hiddenByPendingDeletes } from "../cards/staged-subtrees.ts";
import { isPlaceholder } from "../sending/sent-card.ts";
import { storeSession } from "../store-session.ts";
import { canvasUndoStore, dropUndoEntry, recordUndoEntry } from "./canvas-undo.ts";
import { layoutCardTree } from "./tree-layout.ts";

/** Where the board shows a card. It may differ from what is stored: a new card has no stored place. */
export interface ShownPosition {
  readonly id: string;
  readonly position: Position;
}

/**
 * `before` is where the card was shown until now, and becomes the place an undo returns it to.
 * Without it, the position in the state is used.
 */
export const savePosition = (nodeId: string, x: number, y: number, before?: Position): Promise<void> =>
  saveCard({ id: nodeId, position: { x, y } }, before);

export const saveGeometry = (
  nodeId: string,
  x: number,
  y: number,
  width: number,
  height: number,
  before?: Position,
): Promise<void> => saveCard({ id: nodeId, position: { x, y }, size: { width, height } }, before);

const saveCard = async (placement: CardPlacement, before: Position | undefined): Promise<void> => {
  const card = appStore.getState().nodes.get(placement.id);
  if (card) await saveCanvasGeometry(card.canvasId, [placement], before && [{ id: card.id, position: before }]);
};

/** Arranges the open canvas as a tidy tree, in one step that can be taken back. */
export const autoLayout = async (
  measuredSizes: ReadonlyMap<string, Size>,
  shown: readonly ShownPosition[],
): Promise<void> => {
  const { currentCanvasId, nodes, pendingNodeDeletes } = appStore.getState();
  if (!currentCanvasId) return;
  const hidden = hiddenByPendingDeletes(nodes, currentCanvasId, pendingNodeDeletes);
  // Cards awaiting deletion get no room in the tree. A card without a size of its own is laid out
  // with its measured one.
  const cards = [...nodes.values()]
    .filter(({ id }) => !hidden.has(id))
    .map(({ id, parentId, createdAt, size }) => ({ id, parentId, createdAt, size: size ?? measuredSizes.get(id) }));
  const placements = [...layoutCardTree(cards)].map(([id, position]) => ({ id, position }));
  await saveCanvasGeometry(currentCanvasId, placements, shown);
};

/** The cards move at once. When the write fails, those that nobody has moved since go back. */
const saveCanvasGeometry = async (
  canvasId: string,
  placements: readonly CardPlacement[],
  shown: readonly ShownPosition[] = [],
): Promise<void> => {
  const session = storeSession();
  // Waits behind the running undos with an empty step, then looks again, since another may have
  // begun by then.
  while (canvasUndoStore.getState().busy && !session.ended) await session.undos(async () => undefined);
  // The wait may have outlasted the session or the open canvas.
  if (session.ended || appStore.getState().currentCanvasId !== canvasId) return;
  const moves = realMoves(appStore.getState().nodes, placements, shown);
  if (moves.length === 0) return;

  const id = newId();
  const after = moves.map((move) => move.after);
  // Recorded before the write is done, so that a move can be undone while its write is still on
  // its way.
  recordUndoEntry({ kind: "positions", id, canvasId, before: moves.map((move) => move.before) });
  placeCards(after);
  const save = session.geometrySaves(async () => {
    if (session.ended) return;
    try {
      await api.canvas.setPositions(canvasId, after);
    } catch (error) {
      if (session.ended) return;
      const { nodes } = appStore.getState();
      dropUndoEntry(id);
      // If an arrangement moved "tides" and "moon", and "moon" was dragged on to 9,9 before the
      // write failed, "tides" goes back and "moon" stays at 9,9.
      placeCards(moves.flatMap((move) => (standsAt(nodes.get(move.after.id), move.after) ? move.before : [])));
      setBanner(messageOf(error));
    }
  });
  // Lets canvas loads know of the save, so that cards read before the move do not overwrite it.
  await session.canvasLoadRequests.whileSaving(save);
};

interface Move {
  readonly before: CardPlacement;
  readonly after: CardPlacement;
}

const realMoves = (
  nodes: ReadonlyMap<string, Card>,
  placements: readonly CardPlacement[],
  shown: readonly ShownPosition[],
): readonly Move[] => {
  const shownById = new Map(shown.map(({ id, position }) => [id, position]));
  return placements.flatMap((after) => {
    const card = nodes.get(after.id);
    if (!card || isPlaceholder(card)) return [];
    const position = shownById.get(card.id) ?? card.position;
    // Both the stored and the shown place must match the target. A card stored at 1,1 but shown at
    // 7,7 still moves when it is sent to 1,1, and its undo leads back to 7,7.
    if (standsAt(card, after) && isSameData(position, after.position)) return [];
    // The old size is included only when the move sets one. It may be null, and `placeCards` then
    // takes the size away again.
    return { before: { id: card.id, position, ...(after.size !== undefined && { size: card.size }) }, after };
  });
};

/**
 * A placement without a size is compared by position alone.
 */
const standsAt = (card: Card | undefined, { position, size }: CardPlacement): boolean =>
  card !== undefined && isSameData(card.position, position) && (size === undefined || isSameData(card.size, size));

/** In the state alone. Cards that are not on the open canvas are passed over. */
export const placeCards = (placements: readonly CardPlacement[]): void => {
  // All placements go into one copy of the map and one update, so no half-moved arrangement is
  // shown. An undefined size keeps the card's own, while null replaces it.
  const nodes = new Map(appStore.getState().nodes);
  for (const { id, position, size } of placements) {
    const card = nodes.get(id);
    if (card) nodes.set(id, { ...card, position, size: size === undefined ? card.size : size });
  }
  appStore.setState({ nodes });
};
