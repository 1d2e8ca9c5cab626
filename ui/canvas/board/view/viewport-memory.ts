/*
 * Keeps one view per canvas in page storage. `rememberViewport` watches the board's store and
 * writes under the canvas's key, and `readStoredViewport` reads that key back, giving a view only
 * if its numbers hold up.
 */
import { pageStorage } from "#engine/shared/page-storage.ts";
import { plainObjectFrom } from "#engine/shared/plain-data.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import type { Board } from "../board.ts";
import { maxZoom, minZoom, type Viewport } from "../view-geometry.ts";

/** A view that has not moved for this long has come to rest. */
const restMs = 150;

const keyOf = (canvasId: string): string => `mossferry.canvasViewport.${canvasId}`;

export const readStoredViewport = (canvasId: string): Viewport | null => {
  const { x, y, zoom } = plainObjectFrom(pageStorage.getItem(keyOf(canvasId))) ?? {};
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(zoom)) return null;
  // A zoom out of range discards the whole view instead of being clamped: a stored zoom of 3
  // exceeds the maximum of 2 and gives null.
  return zoom >= minZoom && zoom <= maxZoom ? { x, y, zoom } : null;
};

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);

const storeViewport = (canvasId: string, viewport: Viewport): void =>
  pageStorage.setItem(keyOf(canvasId), JSON.stringify(viewport));

/** Stores the board's view whenever it comes to rest, and at once when the page or the board goes away. */
export const rememberViewport = ({ canvasId, store }: Board): Unsubscribe => {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const storeNow = (): void => {
    clearTimeout(timer);
    const { viewport } = store.getState();
    if (viewport) storeViewport(canvasId, viewport);
  };
  const unsubscribe = store.subscribe((state, before) => {
    if (state.viewport === before.viewport) return;
    // Each change restarts the wait, so moves at 0, 100 and 200 ms lead to a single write at about
    // 350 ms.
    clearTimeout(timer);
    timer = setTimeout(storeNow, restMs);
  });
  window.addEventListener("pagehide", storeNow);
  document.addEventListener("visibilitychange", storeNow);
  return () => {
    unsubscribe();
    window.removeEventListener("pagehide", storeNow);
    document.removeEventListener("visibilitychange", storeNow);
    // Saves a move whose timer is still pending, and clears that timer, so nothing is written
    // after the board is gone.
    storeNow();
  };
};
