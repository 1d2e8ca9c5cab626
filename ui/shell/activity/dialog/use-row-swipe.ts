import { type MouseEvent, type PointerEvent, type RefObject, useEffect, useRef, useState } from "react";

/** What lies under the row on one side: to the right it is read or unread, to the left flagged or not. */
export type SwipeSide = "read" | "flag";

interface Drag {
  readonly pointerId: number;
  readonly x: number;
  readonly y: number;
  isHorizontal: boolean;
}

/** So far a finger goes for the row to act; a shorter way brings it back. */
const swipeDistance = 167.5;
const startDistance = 12;
const scrollDistance = 10;
const ease = "cubic-bezier(.22, .61, .36, 1)";

/**
 * Moves the content of a row sideways with the finger, and acts when it has gone far enough. `side` is what shows beneath
 * it, from the first step until the content lies at rest again.
 */
export const useRowSwipe = (
  content: RefObject<HTMLElement | null>,
  enabled: boolean,
  act: (side: SwipeSide) => Promise<void>,
) => {
  const [side, setSide] = useState<SwipeSide | null>(null);
  const drag = useRef<Drag | null>(null);
  const hasMoved = useRef(false);
  const isActing = useRef(false);
  const animation = useRef<Animation | null>(null);
  const frame = useRef(0);
  useEffect(
    () => () => {
      cancelAnimationFrame(frame.current);
      animation.current?.cancel();
    },
    [],
  );

  const moveTo = (offset: number): void => {
    cancelAnimationFrame(frame.current);
    frame.current = requestAnimationFrame(() => {
      if (content.current) content.current.style.transform = `translateX(${offset}px)`;
    });
    if (offset !== 0) setSide(offset > 0 ? "read" : "flag");
  };

  /** Plays the way back, for a swipe that counts by way of the row's far end. */
  const comeBack = async (end: number): Promise<void> => {
    cancelAnimationFrame(frame.current);
    const element = content.current;
    if (!element) return;
    const transform = element.style.transform || "none";
    element.style.transform = "";
    const away = { transform: `translateX(${end}px)`, easing: ease };
    const isStill = matchMedia("(prefers-reduced-motion: reduce)").matches;
    const playing = element.animate(
      end === 0
        ? [{ transform, easing: ease }, { transform: "none" }]
        : [{ transform, easing: ease }, { ...away, offset: 0.38 }, { ...away, offset: 0.62 }, { transform: "none" }],
      { duration: isStill ? 0 : end === 0 ? 200 : 520 },
    );
    animation.current = playing;
    await playing.finished.catch(() => undefined);
    if (animation.current === playing) setSide(null);
  };

  const commit = async (towards: SwipeSide, width: number): Promise<void> => {
    isActing.current = true;
    await Promise.allSettled([comeBack(towards === "read" ? width : -width), act(towards)]);
    isActing.current = false;
  };

  const handlers = {
    onPointerDown: ({ isPrimary, button, pointerId, clientX: x, clientY: y }: PointerEvent): void => {
      hasMoved.current = false;
      if (enabled && !isActing.current && isPrimary && button === 0) {
        drag.current = { pointerId, x, y, isHorizontal: false };
      }
    },
    onPointerMove: ({ pointerId, clientX, clientY, currentTarget }: PointerEvent): void => {
      const current = drag.current;
      if (pointerId !== current?.pointerId) return;
      const [dx, dy] = [clientX - current.x, Math.abs(clientY - current.y)];
      if (!current.isHorizontal) {
        if (dy > scrollDistance && dy >= Math.abs(dx)) drag.current = null;
        if (Math.abs(dx) < startDistance || Math.abs(dx) <= dy) return;
        current.isHorizontal = true;
        hasMoved.current = true;
        currentTarget.setPointerCapture(pointerId);
      }
      const { clientWidth } = currentTarget;
      moveTo(Math.max(-clientWidth, Math.min(clientWidth, dx)));
    },
    onPointerUp: ({ pointerId, clientX, currentTarget }: PointerEvent): void => {
      const current = drag.current;
      if (pointerId !== current?.pointerId) return;
      drag.current = null;
      if (!current.isHorizontal) return;
      const dx = clientX - current.x;
      if (Math.abs(dx) >= swipeDistance) void commit(dx > 0 ? "read" : "flag", currentTarget.clientWidth);
      else void comeBack(0);
    },
    onPointerCancel: (): void => {
      if (drag.current?.isHorizontal) void comeBack(0);
      drag.current = null;
    },
    /** The finger that has moved the row must not press it too. */
    onClickCapture: (event: MouseEvent): void => {
      if (!hasMoved.current) return;
      hasMoved.current = false;
      event.preventDefault();
      event.stopPropagation();
    },
  };
  return [side, handlers] as const;
};
