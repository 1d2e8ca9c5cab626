import { workspaceFailures } from "#engine/language/failures/workspace-failures.ts";
import type { CanvasView } from "#engine/shared/event-hub.ts";
import { createError } from "#engine/shared/failures.ts";
import { plainObject } from "#engine/shared/plain-data.ts";
import type { Position, Size } from "#engine/store/records/workspace-state.ts";
import type { CardPlacement } from "#engine/store/repository/card-operations.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";

export type CanvasApi = ReturnType<typeof createCanvasApi>;

export const createCanvasApi = ({ repo, deletions }: Pick<WorkspaceServices, "repo" | "deletions">) => ({
  /** Newest change first. */
  list: (): Promise<readonly CanvasView[]> => repo.listCanvases(),

  create: (title?: string): Promise<CanvasView> => repo.createCanvas(title),

  rename: async (canvasId: string, title: string): Promise<void> => {
    await repo.renameCanvas(canvasId, title);
  },

  /** Deletes it with all its cards, for good. */
  delete: (canvasId: string): Promise<void> => deletions.deleteCanvas(canvasId),

  /** Places many cards at once, or none when one placement is unfit. */
  setPositions: async (canvasId: string, placements: readonly CardPlacement[]): Promise<void> =>
    repo.setPositions(canvasId, validateCanvasPositions(placements)),

  /** From now on every card stands where the automatic layout puts it. */
  clearLayout: (canvasId: string): Promise<void> => repo.clearLayout(canvasId),

  setWebSearch: (canvasId: string, on: boolean): Promise<CanvasView> => repo.setCanvasWebSearch(canvasId, on),

  /** Whether answers get pictures. */
  setResponseMedia: (canvasId: string, on: boolean): Promise<CanvasView> => repo.setCanvasResponseMedia(canvasId, on),

  setThinking: (canvasId: string, on: boolean): Promise<CanvasView> => repo.setCanvasThinking(canvasId, on),
});

/** Clean copies. JSON has no NaN and no infinity: a card placed there would lose its place once stored or synced. */
export const validateCanvasPositions = (placements: unknown): readonly CardPlacement[] => {
  if (!Array.isArray(placements)) throw createError(workspaceFailures.positionsInvalid);
  return placements.map(cleanPlacement);
};

const cleanPlacement = (placement: unknown): CardPlacement => {
  const { id, position, size } = plainObject(placement);
  if (typeof id !== "string" || !(position === null || isPosition(position)))
    throw createError(workspaceFailures.positionInvalid);
  const place = { id, position: position && { x: position.x, y: position.y } };
  if (size === undefined || size === null) return { ...place, size };
  if (!isSize(size)) throw createError(workspaceFailures.sizeInvalid);
  return { ...place, size: { width: size.width, height: size.height } };
};

const isPosition = (value: unknown): value is Position => {
  const { x, y } = plainObject(value);
  return Number.isFinite(x) && Number.isFinite(y);
};

const isSize = (value: unknown): value is Size => {
  const { width, height } = plainObject(value);
  return [width, height].every((length) => Number.isFinite(length) && Number(length) > 0);
};
