import type { Unsubscribe } from "#engine/shared/event-hub.ts";
import { subscribeToViewport } from "#ui/shared/viewport.ts";

/** Calls back with the time of the frame before each is drawn, until the returned function is called. */
export const onEachFrame = (callback: (now: number) => void): Unsubscribe => {
  let frame = 0;
  const step = (now: number): void => {
    frame = requestAnimationFrame(step);
    callback(now);
  };
  frame = requestAnimationFrame(step);
  return () => cancelAnimationFrame(frame);
};

/**
 * Calls back so often that what moves on the page is noticed, and at once after a scroll or a change of the window.
 * Nothing tells when an element moves, so there is no way round looking.
 */
export const onPageFrames = (intervalMs: number, callback: () => void): Unsubscribe => {
  let lookedAt = Number.NEGATIVE_INFINITY;
  const lookSoon = (): void => {
    lookedAt = Number.NEGATIVE_INFINITY;
  };
  const stopFrames = onEachFrame((now) => {
    if (now - lookedAt < intervalMs) return;
    lookedAt = now;
    callback();
  });
  const stopViewport = subscribeToViewport(lookSoon);
  document.addEventListener("scroll", lookSoon, { capture: true, passive: true });
  return () => {
    stopFrames();
    stopViewport();
    document.removeEventListener("scroll", lookSoon, { capture: true });
  };
};
