type Direction = "along" | "across";

/** So far a finger moves before it is known what it wants. */
const dragSlop = 8;

const emptyAreas =
  ".composer-outer-area, .empty-canvas-hint, .empty-canvas-hint > *, .node-detail, .node-detail-header, .node-detail-header > h2";

/** Tells how far one finger moves up on the empty area around the composer, step by step, until the signal ends it. */
export const watchDragsAround = (shell: HTMLElement, onDrag: (distance: number) => void, signal: AbortSignal): void => {
  let drag: { readonly x: number; readonly y: number; lastY: number; direction?: Direction | undefined } | null = null;

  const onMove = (event: TouchEvent): void => {
    const finger = onlyFinger(event);
    if (drag && finger) drag.direction ??= directionOf(finger.clientX - drag.x, finger.clientY - drag.y);
    if (!finger || drag?.direction === "across") end();
    if (!finger || !drag?.direction) return;
    onDrag(drag.lastY - finger.clientY);
    drag.lastY = finger.clientY;
    if (event.cancelable) event.preventDefault();
  };

  const end = (): void => {
    drag = null;
    document.removeEventListener("touchmove", onMove);
  };

  const onStart = (event: TouchEvent): void => {
    const finger = onlyFinger(event);
    end();
    if (!finger || !isEmptyAreaAround(shell, event.target)) return;
    drag = { x: finger.clientX, y: finger.clientY, lastY: finger.clientY };
    // Only now: while the page has such a listener, every scroll in it waits for the script.
    document.addEventListener("touchmove", onMove, { passive: false, signal });
  };

  document.addEventListener("touchstart", onStart, { passive: true, signal });
  document.addEventListener("touchend", end, { signal });
  document.addEventListener("touchcancel", end, { signal });
};

const directionOf = (dx: number, dy: number): Direction | undefined => {
  if (Math.max(Math.abs(dx), Math.abs(dy)) < dragSlop) return undefined;
  return Math.abs(dy) > Math.abs(dx) ? "along" : "across";
};

const onlyFinger = ({ touches }: TouchEvent): Touch | undefined => (touches.length === 1 ? touches[0] : undefined);

const isEmptyAreaAround = (shell: HTMLElement, target: EventTarget | null): boolean => {
  if (!(target instanceof Element) || !shell.closest(".composer-outer-area, .node-detail")?.contains(target))
    return false;
  if (target.matches(".node-detail-scroll")) return target.scrollHeight <= target.clientHeight + 1;
  return target.matches(emptyAreas);
};
