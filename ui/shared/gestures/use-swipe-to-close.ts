import { type RefObject, useEffect, useEffectEvent } from "react";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { isTextSelected } from "../event-targets.ts";
import { swallowGhostClick } from "./ghost-click.ts";
import { isCloseSwipe, isSwipeCancel } from "./swipe-gestures.ts";

interface SwipeToClose {
  readonly toward: "left" | "right";
  /** Whether a sideways move that begins here already means something. */
  readonly hasOwnGesture: (target: EventTarget | null) => boolean;
  /** Hears of the swipe as soon as it is one, with the pixels that the finger has gone. */
  readonly onSwipe: (distance: number) => void;
}

interface Touch {
  readonly pointerId: number;
  readonly x: number;
  readonly y: number;
  readonly textWasSelected: boolean;
}

/** From here on the move is kept from the browser, which would else take the touch for a scroll. */
const claimDistance = 12;

/** Reports a finger's swipe that pushes a panel away. */
export const useSwipeToClose = (
  panel: RefObject<HTMLElement | null>,
  { toward, hasOwnGesture, onSwipe }: SwipeToClose,
  enabled = true,
): void => {
  const isTaken = useEffectEvent(hasOwnGesture);
  const report = useEffectEvent(onSwipe);
  useEffect(() => {
    if (!enabled || !panel.current) return undefined;
    return subscribeToSwipes(panel.current, {
      toward,
      hasOwnGesture: (target) => isTaken(target),
      onSwipe: (distance) => report(distance),
    });
  }, [panel, toward, enabled]);
};

const subscribeToSwipes = (panel: HTMLElement, { toward, hasOwnGesture, onSwipe }: SwipeToClose): Unsubscribe => {
  let touch: Touch | null = null;
  let isClaimed = false;
  let hasSwiped = false;

  const forget = (): void => {
    touch = null;
    isClaimed = false;
  };

  const onDown = ({ pointerType, isPrimary, target, pointerId, clientX: x, clientY: y }: PointerEvent): void => {
    forget();
    hasSwiped = false;
    // A second finger ends what the first began.
    if (pointerType !== "touch" || !isPrimary || hasOwnGesture(target)) return;
    touch = { pointerId, x, y, textWasSelected: isTextSelected() };
  };

  const onMove = (event: PointerEvent): void => {
    // Whoever heard it first may have a use for the move.
    if (event.defaultPrevented) forget();
    if (!touch || event.pointerId !== touch.pointerId) return;
    const dx = event.clientX - touch.x;
    const [along, across] = [toward === "right" ? dx : -dx, event.clientY - touch.y];
    const selectsText = isTextSelected() && !touch.textWasSelected;
    if (selectsText || isSwipeCancel(along, across)) forget();
    else if (isCloseSwipe(along, across)) {
      touch = null;
      isClaimed = true;
      hasSwiped = true;
      event.preventDefault();
      onSwipe(along);
    } else isClaimed = along >= claimDistance && along > 2 * Math.abs(across);
  };

  const onUp = (event: PointerEvent): void => {
    onMove(event);
    forget();
    // The finger that leaves must not press what it happens to lie on.
    if (hasSwiped) swallowGhostClick();
  };

  const listening = new AbortController();
  const first = { capture: true, signal: listening.signal };
  panel.addEventListener("pointerdown", onDown, first);
  panel.addEventListener("pointermove", onMove, first);
  panel.addEventListener("pointerup", onUp, first);
  panel.addEventListener("pointercancel", forget, first);
  // It follows the pointer's own event.
  panel.addEventListener("touchmove", (event) => isClaimed && event.cancelable && event.preventDefault(), {
    ...first,
    passive: false,
  });
  return () => listening.abort();
};
