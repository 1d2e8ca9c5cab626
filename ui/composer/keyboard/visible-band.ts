import { pagePlatform } from "#ui/shared/layout/page-platform.ts";
import { visibleArea } from "#ui/shared/viewport.ts";

/** A strip across the window, in pixels from its top. */
export interface Band {
  readonly top: number;
  readonly bottom: number;
}

/** What the keyboard leaves of the window. On Android the web view itself shrinks, and its viewport lags behind. */
export const visibleBand = (): Band => {
  const isZoomed = Math.abs((window.visualViewport?.scale ?? 1) - 1) > 0.01;
  if (pagePlatform() === "android" && !isZoomed) return { top: 0, bottom: window.innerHeight };
  const { top, height } = visibleArea();
  return { top, bottom: top + height };
};

export const heightOf = ({ top, bottom }: Band): number => bottom - top;

/**
 * Scrolls the boxes around an element, the nearest first, until it can be seen, together with the one above it if there
 * is room for both. The page itself is left alone.
 */
export const scrollIntoBand = (element: HTMLElement, above?: Element | null): void => {
  const ownPlace = element.getBoundingClientRect();
  if (ownPlace.height === 0) return;
  const boxes = ancestorsOf(element).map((box) => ({ box, overflow: getComputedStyle(box).overflowY }));
  const clipping = boxes.filter(({ overflow }) => /auto|scroll|hidden|clip/.test(overflow));
  const band = clipping.reduce((narrowed, { box }) => overlap(narrowed, insideOf(box)), visibleBand());
  const placeAbove = above?.getBoundingClientRect();
  const fitsBoth = placeAbove && placeAbove.height > 0 && ownPlace.bottom - placeAbove.top <= heightOf(band);
  const first = above && fitsBoth ? above : element;
  const place = (): Band => ({
    top: first.getBoundingClientRect().top,
    bottom: element.getBoundingClientRect().bottom,
  });
  for (const { box, overflow } of boxes) {
    if (!/auto|scroll/.test(overflow) || !sticksOut(place(), band)) continue;
    box.scrollTop += place().top - band.top;
  }
};

/** From the parent outwards, without the body. */
export const ancestorsOf = ({ parentElement: parent }: HTMLElement): readonly HTMLElement[] =>
  parent && parent !== document.body ? [parent, ...ancestorsOf(parent)] : [];

const insideOf = (box: HTMLElement): Band => {
  const top = box.getBoundingClientRect().top + box.clientTop;
  return { top, bottom: top + box.clientHeight };
};

const overlap = (first: Band, second: Band): Band => ({
  top: Math.max(first.top, second.top),
  bottom: Math.min(first.bottom, second.bottom),
});

const sticksOut = (inner: Band, outer: Band): boolean => inner.top < outer.top - 1 || inner.bottom > outer.bottom + 1;
