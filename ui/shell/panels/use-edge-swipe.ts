/*
 * Follows one finger from the point where it went down, and calls back when its distance from
 * there counts as an opening swipe. The start point is dropped as soon as a move decides the
 * matter, so one touch reports once at most. A second flag outlives it until the finger lifts,
 * when the click that would follow is swallowed. Both are refs, so following a finger renders
 * nothing.
 */
import { type PointerEvent, useRef } from "react";
import { swallowGhostClick } from "#ui/shared/gestures/ghost-click.ts";
import { isOpenSwipe, isSwipeCancel } from "#ui/shared/gestures/swipe-gestures.ts";

interface Touch {
  readonly pointerId: number;
  readonly x: number;
  readonly y: number;
}

/** Handlers for any element that report a finger's swipe to the right, once, and keep its click from the element. */
export const useEdgeSwipe = (onSwipe: () => void) => {
  const start = useRef<Touch>(null);
  const swiped = useRef(false);

  const forget = (): void => {
    start.current = null;
  };

  const follow = (event: PointerEvent): void => {
    if (event.pointerId !== start.current?.pointerId) return;
    const [dx, dy] = [event.clientX - start.current.x, event.clientY - start.current.y];
    if (isSwipeCancel(dx, dy)) forget();
    else if (isOpenSwipe(dx, dy)) {
      forget();
      swiped.current = true;
      event.preventDefault();
      onSwipe();
    }
  };

  return {
    onPointerDown: ({ pointerType, isPrimary, pointerId, clientX, clientY, currentTarget }: PointerEvent): void => {
      swiped.current = false;
      if (pointerType !== "touch") return;
      // A further finger calls the swipe off.
      start.current = isPrimary ? { pointerId, x: clientX, y: clientY } : null;
      // Keeps the moves coming here after the finger has left the element.
      if (isPrimary) currentTarget.setPointerCapture(pointerId);
    },
    onPointerMove: follow,
    onPointerUp: (event: PointerEvent): void => {
      // The lift may itself complete the swipe, so it is judged before the start is forgotten.
      follow(event);
      forget();
      if (swiped.current) swallowGhostClick();
    },
    onPointerCancel: forget,
    onLostPointerCapture: forget,
  };
};
