import { type PointerEvent as PressEvent, useEffect, useRef, useState } from "react";
import { pageStorage } from "#engine/shared/page-storage.ts";
import { exceedsPanSlop, longPressDelayMs } from "#ui/shared/gestures/gesture-values.ts";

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
    endDrag.current = followDrag(strip, event, setActive, (travel) => {
      const next = clampWidth(baseWidth + travel);
      pageStorage.setItem(widthKey, String(next));
      setWidth(next);
    });
  };

  return { width, active, onPointerDown };
};

const clampWidth = (width: number): number => Math.max(leastWidth, Math.min(width, window.innerWidth - leastWidth));

const storedWidth = (): number | null => {
  const width = Number(pageStorage.getItem(widthKey));
  return Number.isFinite(width) && width >= leastWidth ? width : null;
};

/** A mouse drags at once; a finger must rest first, since it may only be passing. Returns the function that ends it. */
const followDrag = (
  strip: HTMLElement,
  { pointerId, pointerType, clientX: pressX, clientY: pressY }: PressEvent,
  onActive: (active: boolean) => void,
  onTravel: (pixels: number) => void,
): (() => void) => {
  const listening = new AbortController();
  const { signal } = listening;
  let latestX = pressX;
  let baseX: number | null = null;
  let hold: ReturnType<typeof setTimeout> | undefined;

  const begin = (): void => {
    baseX = latestX;
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    onActive(true);
  };
  const move = (event: PointerEvent): void => {
    if (event.pointerId !== pointerId) return;
    latestX = event.clientX;
    if (baseX !== null) {
      event.preventDefault();
      onTravel(latestX - baseX);
    } else if (exceedsPanSlop(latestX - pressX, event.clientY - pressY)) end();
  };
  const end = (): void => {
    if (signal.aborted) return;
    clearTimeout(hold);
    listening.abort();
    if (strip.hasPointerCapture(pointerId)) strip.releasePointerCapture(pointerId);
    onActive(false);
  };

  strip.setPointerCapture(pointerId);
  strip.addEventListener("pointermove", move, { signal });
  for (const name of ["pointerup", "pointercancel", "lostpointercapture"] as const) {
    strip.addEventListener(name, (event) => event.pointerId === pointerId && end(), { signal });
  }
  window.addEventListener("blur", end, { signal });
  if (pointerType === "mouse") begin();
  else hold = setTimeout(begin, longPressDelayMs);
  return end;
};
