import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { subscribeToViewport } from "#ui/shared/viewport.ts";

/** Between two looks, in milliseconds: soon enough for the eye, and rare enough for a page that stands still. */
export const usualRest = 32;

/**
 * Looks at the page again and again, until the returned function is called: nothing tells when an element moves. `look`
 * returns for how long it may rest; with 0 it comes again before the next frame. Timers do not make the browser draw.
 */
export const watchPage = (look: () => number): Unsubscribe => {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let frame = 0;
  let isOver = false;

  const stop = (): void => {
    clearTimeout(timer);
    cancelAnimationFrame(frame);
  };
  const waitFor = (rest: number): void => {
    if (rest === 0) frame = requestAnimationFrame(lookAndRest);
    // Also then: while a browser has little to draw, it may take its time with a frame.
    timer = setTimeout(lookAndRest, rest || usualRest);
  };
  const lookAndRest = (): void => {
    stop();
    const rest = look();
    // What it sees may be the end of the watch itself.
    if (!isOver) waitFor(rest);
  };
  waitFor(0);

  // These come right before a frame, so what is marked keeps its mark while it scrolls.
  const unsubscribe = subscribeToViewport(lookAndRest);
  document.addEventListener("scroll", lookAndRest, { capture: true, passive: true });
  return () => {
    isOver = true;
    stop();
    unsubscribe();
    document.removeEventListener("scroll", lookAndRest, { capture: true });
  };
};
