import { type PointerEvent, type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import { trackDrag } from "#ui/shared/gestures/track-drag.ts";
import { type Area, clearArea, subscribeToViewport, visibleArea } from "#ui/shared/viewport.ts";
import { keepInside, type Place } from "./floating-place.ts";

/** Keeps a panel where it was dragged to, and within what is seen of the window. Until it has to move, its styles place it. */
export const useFloatingPanel = (panel: RefObject<HTMLElement | null>) => {
  const [place, setPlace] = useState<Place | null>(null);
  const endDrag = useRef<() => void>(undefined);

  const moveTo = (wanted: Place): void => {
    const box = panel.current?.getBoundingClientRect();
    if (!box) return;
    const { x, y } = keepInside(wanted, box, roomOnScreen());
    if (x !== box.left || y !== box.top) setPlace({ x, y });
  };
  const stayInside = useEffectEvent((): void => {
    // Not every soft keyboard makes the window lower, by which the styles go.
    panel.current?.style.setProperty("--seen-height", `${roomOnScreen().height}px`);
    const box = panel.current?.getBoundingClientRect();
    if (box) moveTo({ x: box.left, y: box.top });
  });
  useEffect(() => {
    if (!panel.current) return;
    const sizes = new ResizeObserver(() => stayInside());
    sizes.observe(panel.current);
    const stopWatching = subscribeToViewport(() => stayInside());
    return () => {
      sizes.disconnect();
      stopWatching();
      endDrag.current?.();
    };
  }, [panel]);

  const onPointerDown = (event: PointerEvent<HTMLElement>): void => {
    const box = panel.current?.getBoundingClientRect();
    const isOnButton = event.target instanceof Element && event.target.closest("button") !== null;
    if (!box || event.button !== 0 || !event.isPrimary || isOnButton) return;
    const drag = {
      onStart: () => undefined,
      onMove: (dx: number, dy: number) => moveTo({ x: box.left + dx, y: box.top + dy }),
      onEnd: () => undefined,
    };
    endDrag.current = trackDrag(event.currentTarget, event, drag, false);
  };

  return { style: place ? { left: place.x, top: place.y, right: "auto" } : undefined, onPointerDown };
};

const leastHeight = 160;

/** On a phone's side, beside its keyboard, there is no room to spare for the clock. */
const roomOnScreen = (): Area => {
  const clear = clearArea();
  return clear.height < leastHeight ? visibleArea() : clear;
};
