import type { CanvasFocusRequest } from "#ui/store/app-state.ts";
import { appStore, requestDetailAtTop, setSettingsOpen } from "#ui/store/app-store.ts";
import { openCanvas, selectNode } from "#ui/store/canvases/open-canvas.ts";

/**
 * Leads to a card of any canvas: selected, in view on the board, and to be read from its top.
 * False when the card is not to be had, and then its canvas stays open; or when the signal has aborted meanwhile.
 */
export const navigateToCard = async (
  { canvasId, nodeId }: CanvasFocusRequest,
  signal?: AbortSignal,
): Promise<boolean> => {
  const isLoaded = (): boolean => {
    const { currentCanvasId, nodes } = appStore.getState();
    return currentCanvasId === canvasId && nodes.has(nodeId);
  };
  // A canvas that is gone would open as an empty one.
  if (!appStore.getState().canvases.some(({ id }) => id === canvasId)) return false;
  if (!isLoaded()) await openCanvas(canvasId);
  if (signal?.aborted || !isLoaded()) return false;
  selectNode(nodeId);
  // A card that is about to be deleted cannot be selected.
  if (appStore.getState().selectedNodeId !== nodeId) return false;
  requestDetailAtTop(nodeId);
  appStore.setState({ canvasFocusRequest: { canvasId, nodeId } });
  setSettingsOpen(false);
  return true;
};
