import { workspaceFailures } from "#engine/language/failures/workspace-failures.ts";
import type { CanvasView } from "#engine/shared/event-hub.ts";
import { createError } from "#engine/shared/failures.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { addTombstones, type Change, enqueueOutbox } from "../records/mutation-log.ts";
import { toCanvasView } from "../records/record-views.ts";
import { withStorableTexts } from "../records/storable-text.ts";
import type { Canvas, WorkspaceState } from "../records/workspace-state.ts";

export const listCanvases = (state: WorkspaceState): readonly CanvasView[] =>
  state.canvases
    .filter((canvas) => !isEmptied(state, canvas))
    .toSorted((one, other) => other.updatedAt - one.updatedAt)
    .map(toCanvasView);

export const isCanvasEmpty = (state: WorkspaceState, canvasId: string): boolean =>
  !state.nodes.some((node) => node.canvasId === canvasId);

/** The title that an automatic one may still replace, else null. */
export const getPendingAutoCanvasName = (state: WorkspaceState, canvasId: string): string | null => {
  const canvas = findCanvas(state, canvasId);
  return canvas?.autoNamePending ? canvas.title : null;
};

export const createCanvas = (state: WorkspaceState, at: number, title = ""): Change<CanvasView> => {
  const canvas = withStorableTexts<Canvas>({
    id: newId(),
    title: title.trim() || untitled,
    autoNamePending: true,
    webSearch: state.settings.webSearchDefault,
    responseMediaEnabled: false,
    thinkingEnabled: false,
    createdAt: at,
    updatedAt: at,
  });
  return {
    state: enqueueOutbox({ ...state, canvases: [...state.canvases, canvas] }, "canvases", [canvas.id], at),
    result: toCanvasView(canvas),
  };
};

export const renameCanvas = (state: WorkspaceState, at: number, canvasId: string, title: string): Change<CanvasView> =>
  changeCanvas(state, at, canvasId, { title: title.trim() || untitled, autoNamePending: false });

export const setCanvasOption = (
  state: WorkspaceState,
  at: number,
  canvasId: string,
  option: Partial<Pick<Canvas, "webSearch" | "responseMediaEnabled" | "thinkingEnabled">>,
): Change<CanvasView> => changeCanvas(state, at, canvasId, option);

export interface AutoCanvasName {
  readonly canvasId: string;
  readonly expectedTitle: string;
  readonly title: string;
  /** The card whose turn gave the title. */
  readonly nodeId?: string;
  /** Asked at the last moment. */
  readonly stillValid?: () => boolean;
}

/** Replaces a title that nobody has chosen. Null when the canvas keeps its title. */
export const commitAutoCanvasName = (
  state: WorkspaceState,
  at: number,
  name: AutoCanvasName,
): Change<CanvasView | null> => {
  const canvas = findCanvas(state, name.canvasId);
  const title = name.title.trim();
  const unchanged = { state, result: null };
  if (!canvas?.autoNamePending || canvas.title !== name.expectedTitle || !title) return unchanged;
  const hasCard = state.nodes.some((node) => node.id === name.nodeId && node.canvasId === canvas.id);
  if ((name.nodeId && !hasCard) || name.stillValid?.() === false) return unchanged;
  if (title !== canvas.title) return changeCanvas(state, at, canvas.id, { title, autoNamePending: false });
  return { state: replaceCanvas(state, { ...canvas, autoNamePending: false }), result: null };
};

/** Removes the canvas with its cards and returns their ids. Its memories stay: they are history of their own. */
export const deleteCanvas = (state: WorkspaceState, at: number, canvasId: string): Change<readonly string[]> => {
  if (!findCanvas(state, canvasId)) return { state, result: [] };
  const nodeIds = state.nodes.filter((node) => node.canvasId === canvasId).map((node) => node.id);
  const remaining = {
    ...state,
    canvases: state.canvases.filter((canvas) => canvas.id !== canvasId),
    nodes: state.nodes.filter((node) => node.canvasId !== canvasId),
  };
  return {
    state: addTombstones(addTombstones(remaining, "nodes", nodeIds, at), "canvases", [canvasId], at),
    result: nodeIds,
  };
};

/** Puts the canvas out of sight if it has no card left, see `emptiedCanvases`. */
export const hideIfEmptied = (state: WorkspaceState, canvasId: string): WorkspaceState => {
  const canvas = findCanvas(state, canvasId);
  if (!canvas || !isCanvasEmpty(state, canvasId)) return state;
  return { ...state, emptiedCanvases: { ...state.emptiedCanvases, [canvasId]: canvas.updatedAt } };
};

/**
 * Deletes the canvases that are still as the deletion of their last card has left them, as of their last change: with any
 * later one, such as a card that was begun offline elsewhere, they live on. `emptied` is what the state held before the
 * cloud was asked for more cards; when another canvas has joined them since, all wait for the next time.
 */
export const dropEmptiedCanvases = (
  state: WorkspaceState,
  emptied: WorkspaceState["emptiedCanvases"],
): WorkspaceState => {
  if (state.emptiedCanvases !== emptied || Object.keys(emptied).length === 0) return state;
  return state.canvases
    .filter((canvas) => isEmptied(state, canvas))
    .reduce((rest, { id, updatedAt }) => deleteCanvas(rest, updatedAt, id).state, { ...state, emptiedCanvases: {} });
};

/** Gives the placing of all cards back to the canvas. */
export const clearLayout = (state: WorkspaceState, at: number, canvasId: string): Change<void> => {
  requireCanvas(state, canvasId);
  const nodeIds = state.nodes.filter((node) => node.canvasId === canvasId).map((node) => node.id);
  const nodes = state.nodes.map((node) =>
    node.canvasId === canvasId ? { ...node, position: null, updatedAt: at } : node,
  );
  return { state: enqueueOutbox({ ...state, nodes }, "nodes", nodeIds, at), result: undefined };
};

export const requireCanvas = (state: WorkspaceState, canvasId: string): Canvas => {
  const canvas = findCanvas(state, canvasId);
  if (!canvas) throw createError(workspaceFailures.canvasMissing);
  return canvas;
};

/** Marks the canvas as changed, as its cards do when they change what it shows. */
export const touchCanvas = (state: WorkspaceState, at: number, canvasId: string): WorkspaceState =>
  findCanvas(state, canvasId) ? changeCanvas(state, at, canvasId, {}).state : state;

const untitled = "未命名画布";

const isEmptied = (state: WorkspaceState, { id, updatedAt }: Canvas): boolean =>
  updatedAt <= (state.emptiedCanvases[id] ?? -1) && isCanvasEmpty(state, id);

const findCanvas = (state: WorkspaceState, canvasId: string): Canvas | undefined =>
  state.canvases.find((canvas) => canvas.id === canvasId);

const changeCanvas = (
  state: WorkspaceState,
  at: number,
  canvasId: string,
  fields: Partial<Canvas>,
): Change<CanvasView> => {
  const canvas = withStorableTexts({ ...requireCanvas(state, canvasId), ...fields, updatedAt: at });
  return {
    state: enqueueOutbox(replaceCanvas(state, canvas), "canvases", [canvasId], at),
    result: toCanvasView(canvas),
  };
};

const replaceCanvas = (state: WorkspaceState, canvas: Canvas): WorkspaceState => ({
  ...state,
  canvases: state.canvases.map((current) => (current.id === canvas.id ? canvas : current)),
});
