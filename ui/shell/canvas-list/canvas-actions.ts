/*
 * Opens, renames and deletes canvases on behalf of the list. Each action runs through
 * `tellingFailure`, which turns an error into a banner and never rejects because of the work
 * itself. Deletion also keeps the ids under way in a small store that the cards read through a
 * hook.
 */
import { createStore, useStore } from "zustand";
import { pickText } from "#engine/language/language-store.ts";
import { translateError } from "#engine/language/translate-error.ts";
import type { Canvas } from "#ui/store/app-state.ts";
import { openConfirm, openPrompt, setBanner } from "#ui/store/app-store.ts";
import { renameCanvas } from "#ui/store/canvases/canvas-list.ts";
import { openCanvas } from "#ui/store/canvases/open-canvas.ts";
import { deleteCanvas } from "#ui/store/editing/delete-canvas.ts";
import { storeSession } from "#ui/store/store-session.ts";

type Listed = Pick<Canvas, "id" | "title">;

export const openCanvasFromList = (canvasId: string): Promise<void> =>
  tellingFailure(pickText("打开画布失败：", "Could not open canvas: "), () => openCanvas(canvasId));

export const renameCanvasFromList = async ({ id, title }: Listed): Promise<void> => {
  const answer = await openPrompt(pickText("画布名称", "Canvas name"), title);
  // Null means that the prompt was cancelled. An empty answer is not null and is passed on to
  // `renameCanvas`.
  if (answer === null) return;
  await tellingFailure(pickText("重命名画布失败：", "Could not rename canvas: "), () => renameCanvas(id, answer));
};

const deletingIds = createStore<readonly string[]>(() => []);

export const useIsDeleting = (canvasId: string): boolean => useStore(deletingIds, (ids) => ids.includes(canvasId));

export const deleteCanvasFromList = async ({ id, title }: Listed): Promise<void> => {
  const question = pickText(`删除画布「${title}」及其全部对话?`, `Delete canvas “${title}” and all its conversations?`);
  const confirmed = await openConfirm(question, pickText("确定", "OK"));
  // Checked after the dialog, since another deletion of the same canvas may have begun while it
  // was open.
  if (!confirmed || deletingIds.getState().includes(id)) return;
  // `true` replaces the state. Zustand would otherwise merge the array into a plain object, and
  // `includes` would be gone.
  deletingIds.setState((ids) => [...ids, id], true);
  await tellingFailure(pickText("删除画布失败：", "Could not delete canvas: "), () => deleteCanvas(id));
  // Reached after a failure too, so the delete button becomes usable again.
  deletingIds.setState((ids) => ids.filter((other) => other !== id), true);
};

/** In the banner, unless another account has come on screen meanwhile. */
const tellingFailure = async (prefix: string, work: () => Promise<unknown>): Promise<void> => {
  const session = storeSession();
  try {
    await work();
  } catch (error) {
    if (!session.ended) setBanner(prefix + translateError(error));
  }
};
