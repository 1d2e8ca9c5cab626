/** The element gives no line back while it keeps its width: what stands below it would jump. For use as a `ref`. */
export const keepHeight = (element: HTMLElement | null): (() => void) | undefined => {
  if (!element) return undefined;
  let width: number | undefined;
  const sizes = new ResizeObserver(() => {
    if (element.offsetWidth !== width) element.style.minHeight = "";
    width = element.offsetWidth;
    element.style.minHeight = `${element.offsetHeight}px`;
  });
  sizes.observe(element);
  return () => sizes.disconnect();
};
