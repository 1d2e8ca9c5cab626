/** Between the notices and what moves down for them. */
const gap = 8;

/**
 * Lets the styles move controls out from under the notices, until the returned function is called. They learn how far the
 * notices reach below the window's top, and over which of the panels beside the canvas.
 */
export const keepControlsClear = (stack: HTMLElement): (() => void) => {
  const root = document.documentElement;
  const shell = stack.parentElement;
  const canvas = shell?.querySelector(".canvas-main");

  const update = (): void => {
    const { left, right, bottom, height } = stack.getBoundingClientRect();
    const isShown = height > 0;
    if (isShown) root.style.setProperty("--notices-bottom", `${Math.ceil(bottom) + gap}px`);
    else root.style.removeProperty("--notices-bottom");
    const between = canvas?.getBoundingClientRect();
    shell?.toggleAttribute("data-notices-over-list", isShown && between !== undefined && left < between.left);
    shell?.toggleAttribute("data-notices-over-detail", isShown && between !== undefined && right > between.right);
  };

  const sizes = new ResizeObserver(update);
  sizes.observe(stack);
  if (canvas) sizes.observe(canvas);
  return () => {
    sizes.disconnect();
    root.style.removeProperty("--notices-bottom");
  };
};
