import { dragHoldMs, exceedsPanSlop } from "./gesture-values.ts";

interface DragListener {
  /** From here on the pointer belongs to the drag. */
  readonly onStart: () => void;
  /** With the pixels since then. */
  readonly onMove: (dx: number, dy: number) => void;
  readonly onEnd: () => void;
}

/**
 * Follows a press on a handle. With `holdFirst` it must rest before it drags: a finger may only be passing. Returns the
 * function that ends it.
 */
export const trackDrag = (
  handle: HTMLElement,
  { pointerId, clientX: pressX, clientY: pressY }: Pick<PointerEvent, "pointerId" | "clientX" | "clientY">,
  { onStart, onMove, onEnd }: DragListener,
  holdFirst: boolean,
): (() => void) => {
  const listening = new AbortController();
  const { signal } = listening;
  let latest = { x: pressX, y: pressY };
  let base: typeof latest | null = null;
  let hold: ReturnType<typeof setTimeout> | undefined;

  const begin = (): void => {
    base = latest;
    onStart();
  };
  const move = (event: PointerEvent): void => {
    if (event.pointerId !== pointerId) return;
    latest = { x: event.clientX, y: event.clientY };
    if (base) {
      event.preventDefault();
      onMove(latest.x - base.x, latest.y - base.y);
    } else if (exceedsPanSlop(latest.x - pressX, latest.y - pressY)) end();
  };
  const end = (): void => {
    if (signal.aborted) return;
    clearTimeout(hold);
    listening.abort();
    if (handle.hasPointerCapture(pointerId)) handle.releasePointerCapture(pointerId);
    onEnd();
  };

  handle.setPointerCapture(pointerId);
  handle.addEventListener("pointermove", move, { signal });
  for (const name of ["pointerup", "pointercancel", "lostpointercapture"] as const) {
    handle.addEventListener(name, (event) => event.pointerId === pointerId && end(), { signal });
  }
  window.addEventListener("blur", end, { signal });
  if (holdFirst) hold = setTimeout(begin, dragHoldMs);
  else begin();
  return end;
};
