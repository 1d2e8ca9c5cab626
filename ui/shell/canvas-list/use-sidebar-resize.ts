/*
 * Keeps the sidebar's width in state and in page storage, and turns a drag on its edge strip into
 * new widths. Each move clamps, stores and shows a width measured from the press. A window resize
 * ends the drag and clamps the stored width anew, so state holds what fits now and storage what
 * was last dragged.
 */
import { type PointerEvent as PressEvent, useEffect, useRef, useState } from "react";
import { pageStorage } from "#engine/shared/page-storage.ts";
import { trackDrag } from "#ui/shared/gestures/track-drag.ts";

export interface SidebarResize {
  readonly width: number;
  /** A drag runs. */
  readonly active: boolean;
  /** For the strip at the edge, which is a child of the sidebar. */
  onPointerDown(event: PressEvent<HTMLElement>): void;
}

const widthKey = "mossferry.sidebarWidth";
/** Of the list, and of what it leaves to the canvas. */
const leastWidth = 180;

export const useSidebarResize = (enabled: boolean): SidebarResize => {
  const [width, setWidth] = useState(() => clampWidth(storedWidth() ?? Math.min(256, 0.3 * window.innerWidth)));
  const [active, setActive] = useState(false);
  const endDrag = useRef<(() => void) | null>(null);

  useEffect(() => {
    // What is stored stays, so that the list grows back with the window.
    const fit = (): void => {
      // The drag's base width was measured in the old window, so it ends before the width is
      // fitted.
      endDrag.current?.();
      setWidth((current) => clampWidth(storedWidth() ?? current));
    };
    window.addEventListener("resize", fit);
    return () => {
      window.removeEventListener("resize", fit);
      endDrag.current?.();
    };
  }, []);

  const onPointerDown = (event: PressEvent<HTMLElement>): void => {
    if (!enabled || !event.isPrimary || (event.pointerType === "mouse" && event.button !== 0)) return;
    event.preventDefault();
    event.stopPropagation();
    endDrag.current?.();
    const strip = event.currentTarget;
    const baseWidth = strip.parentElement?.getBoundingClientRect().width ?? width;
    const begin = (): void => {
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
      setActive(true);
    };
    // `travel` counts from the start of the drag, not from the last move, so it is added to the
    // fixed `baseWidth`.
    const resize = (travel: number): void => {
      const next = clampWidth(baseWidth + travel);
      pageStorage.setItem(widthKey, String(next));
      setWidth(next);
    };
    const listener = { onStart: begin, onMove: resize, onEnd: () => setActive(false) };
    // The last argument is true for touch and pen, which have to rest before the drag starts; a
    // mouse drags at once.
    endDrag.current = trackDrag(strip, event, listener, event.pointerType !== "mouse");
  };

  return { width, active, onPointerDown };
};

/**
 * The lower bound is applied last and wins in a narrow window: at 300 the upper bound is 120, yet
 * the result is 180.
 */
const clampWidth = (width: number): number => Math.max(leastWidth, Math.min(width, window.innerWidth - leastWidth));

const storedWidth = (): number | null => {
  // A missing entry becomes `Number(null)`, which is 0, and is turned down like any width below
  // the least.
  const width = Number(pageStorage.getItem(widthKey));
  return Number.isFinite(width) && width >= leastWidth ? width : null;
};
