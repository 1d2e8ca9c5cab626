import { withNewCanvasDraftOn } from "../account/attachment-drafts.ts";
import type { Canvas } from "../app-state.ts";
import { appStore } from "../app-store.ts";
import { writeLastCanvas } from "../local-memory.ts";
import { storeSession } from "../store-session.ts";
import { canvasWithoutCards } from "./open-canvas.ts";

/**
 * Creates the canvas of what begins on the empty screen, and opens it, unless the user has turned to another meanwhile.
 * Null when the account has changed.
 */
export const beginCanvas = async (title: string, onCreated?: (canvasId: string) => void): Promise<Canvas | null> => {
  const session = storeSession();
  let opens = true;
  const unsubscribe = appStore.subscribe(({ currentCanvasId }) => {
    opens &&= currentCanvasId === null;
  });
  const canvas = await api.canvas.create(title).finally(unsubscribe);
  if (session.ended) return null;
  onCreated?.(canvas.id);
  session.canvasListRequests.invalidate();
  if (opens) writeLastCanvas(canvas.id);
  appStore.setState(({ canvases, pendingAttachmentDrafts }) => ({
    canvases: [canvas, ...canvases.filter(({ id }) => id !== canvas.id)],
    pendingAttachmentDrafts: withNewCanvasDraftOn(pendingAttachmentDrafts, canvas.id),
    ...(opens && canvasWithoutCards(canvas.id)),
  }));
  return canvas;
};
