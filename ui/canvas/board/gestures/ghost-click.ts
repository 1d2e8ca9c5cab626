import { takeOver } from "./board-targets.ts";

/** How long after a touch a browser may still send a click for it. */
export const ghostClickMs = 700;

/** Swallows the click that follows a touch: it would hit whatever the touch has brought under the finger. */
export const swallowGhostClick = (target: EventTarget): void => {
  const watch = new AbortController();
  const options = { capture: true, signal: watch.signal };
  const end = (): void => watch.abort();
  const swallow = (click: Event): void => {
    takeOver(click);
    end();
  };
  target.addEventListener("click", swallow, options);
  target.addEventListener("pointerdown", end, options);
  setTimeout(end, ghostClickMs);
};
