import { prefersReducedMotion } from "#ui/shared/layout/layout-queries.ts";

/**
 * Lifts the detail panel out of the layout, so that the canvas has its room at once, and slides it out of the window.
 * Returns the function that puts it back, or null when there is nothing to play; then `onGone` is never called.
 */
export const slideDetailOut = (onGone: () => void): (() => void) | null => {
  const panel = document.querySelector(".node-detail-header")?.closest("aside");
  if (!panel || prefersReducedMotion()) return null;

  const { left, top, width, height } = panel.getBoundingClientRect();
  // A swipe has taken it out already.
  if (Math.round(left) >= window.innerWidth) return null;
  const style = panel.getAttribute("style");
  Object.assign(panel.style, {
    position: "fixed",
    inset: `${top}px auto auto ${left}px`,
    width: `${width}px`,
    height: `${height}px`,
    maxWidth: "none",
    pointerEvents: "none",
  });
  panel.toggleAttribute("data-sliding", true);
  const slide = panel.animate(
    { transform: ["none", `translateX(${Math.max(width, window.innerWidth - left)}px)`], opacity: [1, 0] },
    { duration: 300, easing: "cubic-bezier(.4, 0, .2, 1)", fill: "forwards" },
  );

  const putBack = (): void => {
    slide.onfinish = null;
    slide.cancel();
    panel.removeAttribute("data-sliding");
    if (style === null) panel.removeAttribute("style");
    else panel.setAttribute("style", style);
  };
  slide.onfinish = () => {
    onGone();
    putBack();
  };
  return putBack;
};
