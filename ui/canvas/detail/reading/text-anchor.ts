import { withoutBounce } from "./scroll-metrics.ts";

/** Keeps the room of text that is still to be set. */
const blankSelector = ".markdown-unread";

/** Where a part of the content begins, from the top of it all. */
export const offsetIn = (scroller: HTMLElement, part: Element): number =>
  part.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop;

/**
 * Takes note of the first text in sight. What it returns tells the offset that brings that text back to its place in the
 * view, whatever has grown or shrunk above it. Where the text itself was replaced, what held it counts.
 */
export const anchorIn = (scroller: HTMLElement, fallback: Element | undefined): (() => number) => {
  const { scrollTop } = withoutBounce(scroller);
  const marks: { readonly element: Element; readonly offset: number }[] = [];
  let element: Element | null = firstInSight(scroller, scroller.getBoundingClientRect()) ?? fallback ?? null;
  for (; element && element !== scroller; element = element.parentElement) {
    marks.push({ element, offset: offsetIn(scroller, element) });
  }
  return () => {
    const mark = marks.find((one) => one.element.isConnected);
    return mark ? scrollTop + offsetIn(scroller, mark.element) - mark.offset : scrollTop;
  };
};

/** As deep as blocks go: the words of a line may still be set anew. Null where nothing but blanks are in sight. */
const firstInSight = (parent: Element, view: DOMRect): Element | null => {
  const { children } = parent;
  const first = firstEndingBelow(children, view.top);
  const sample = children.item(Math.min(first, children.length - 1));
  if (!sample || getComputedStyle(sample).display.startsWith("inline")) return parent;
  for (let index = first; index < children.length; index += 1) {
    const child = children.item(index);
    if (!child || child.getBoundingClientRect().top >= view.bottom) return null;
    const found = child.matches(blankSelector) ? null : firstInSight(child, view);
    if (found) return found;
  }
  return null;
};

/** Long answers have thousands of blocks, one below the other. */
const firstEndingBelow = (blocks: HTMLCollection, line: number): number => {
  let [start, end] = [0, blocks.length];
  while (start < end) {
    const middle = (start + end) >> 1;
    if ((blocks.item(middle)?.getBoundingClientRect().bottom ?? 0) > line) end = middle;
    else start = middle + 1;
  }
  return start;
};
