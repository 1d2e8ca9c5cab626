/** How long after a touch a browser may still send the mouse events that belong to it. */
export const lateClickMs = 800;

/**
 * For a touch that acts before its click: keeps the mouse events that follow it from whatever it has brought under the
 * finger. Only what was `pressed` still hears of them.
 */
export const swallowGhostClick = (pressed?: Element): void => {
  const watch = new AbortController();
  const options = { capture: true, signal: watch.signal };
  const end = (): void => watch.abort();
  const swallow = (event: MouseEvent): void => {
    // A click made by a key or a screen reader counts no presses, and is meant.
    if (event.detail === 0) return;
    if (event.type === "click") end();
    if (event.target instanceof Node && pressed?.contains(event.target)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const name of ["mousedown", "mouseup", "click"] as const) window.addEventListener(name, swallow, options);
  window.addEventListener("pointerdown", end, options);
  setTimeout(end, lateClickMs);
};
