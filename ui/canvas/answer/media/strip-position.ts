/*
 * Works out whether a strip overflows and whether something is hidden at either side, and keeps a
 * component informed of it. The calculation is a pure function of three measurements; the hook
 * repeats it whenever the element scrolls or changes size.
 */
import { type RefObject, useEffect, useState } from "react";

/** How far a strip is scrolled sideways. */
export interface StripPosition {
  readonly overflows: boolean;
  readonly hasMoreBefore: boolean;
  readonly hasMoreBehind: boolean;
}

/** Less than this is rounding. */
const tolerance = 2;

export const stripPosition = ({
  scrollLeft,
  clientWidth,
  scrollWidth,
}: Pick<Element, "scrollLeft" | "clientWidth" | "scrollWidth">): StripPosition => {
  // The furthest it can scroll. For 400 px of content in 300 px this is 100: more lies before from
  // above 2 px, and more behind below 98 px.
  const range = scrollWidth - clientWidth;
  const overflows = range > tolerance;
  return {
    overflows,
    hasMoreBefore: overflows && scrollLeft > tolerance,
    hasMoreBehind: overflows && scrollLeft < range - tolerance,
  };
};

const atRest: StripPosition = { overflows: false, hasMoreBefore: false, hasMoreBehind: false };

export const useStripPosition = (strip: RefObject<Element | null>): StripPosition => {
  const [position, setPosition] = useState(atRest);
  useEffect(() => {
    const element = strip.current;
    if (!element) return undefined;
    // Scroll events come in quick succession. Handing back the earlier object when nothing has
    // changed lets React skip the rendering. Comparing as JSON works because both objects list
    // their properties in the same order.
    const measure = (): void =>
      setPosition((before) => {
        const now = stripPosition(element);
        const isSame = JSON.stringify(now) === JSON.stringify(before);
        return isSame ? before : now;
      });
    // Told of the first size too.
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    element.addEventListener("scroll", measure, { passive: true });
    return () => {
      sizes.disconnect();
      element.removeEventListener("scroll", measure);
    };
  }, [strip]);
  return position;
};
