import { type DOMAttributes, type PointerEvent, useRef } from "react";
import { isCloseSwipe, isSwipeCancel } from "#ui/shared/gestures/swipe-gestures.ts";

/** Where a finger that moves sideways means something else. */
const ownGestures = 'input, textarea, select, [contenteditable="true"], [role="separator"]';

/** Handlers for the root of a panel that a finger pushes away to the left. */
export const useSwipeToClose = (enabled: boolean, onClose: () => void): DOMAttributes<HTMLElement> => {
  const start = useRef<{ readonly pointerId: number; readonly x: number; readonly y: number } | null>(null);
  const swiped = useRef(false);

  const follow = (event: PointerEvent): void => {
    if (start.current?.pointerId !== event.pointerId) return;
    const along = start.current.x - event.clientX;
    const across = event.clientY - start.current.y;
    if (isSwipeCancel(along, across)) start.current = null;
    else if (isCloseSwipe(along, across)) {
      start.current = null;
      swiped.current = true;
      event.preventDefault();
      onClose();
    }
  };

  return {
    onPointerDownCapture: ({ pointerId, pointerType, isPrimary, target, clientX, clientY }) => {
      swiped.current = false;
      const isFree = target instanceof Element && !target.closest(ownGestures);
      start.current =
        enabled && isPrimary && pointerType === "touch" && isFree ? { pointerId, x: clientX, y: clientY } : null;
    },
    onPointerMoveCapture: follow,
    onPointerUpCapture: (event) => {
      follow(event);
      start.current = null;
    },
    onPointerCancelCapture: () => {
      start.current = null;
    },
    // The finger that leaves must not open the canvas it happens to lie on. A click made by a key has no detail.
    onClickCapture: (event) => {
      const endsSwipe = swiped.current && event.detail > 0;
      swiped.current = false;
      if (!endsSwipe) return;
      event.preventDefault();
      event.stopPropagation();
    },
  };
};
