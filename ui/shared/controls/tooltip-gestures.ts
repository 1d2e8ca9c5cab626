import type { DOMAttributes, SyntheticEvent } from "react";
import { exceedsPanSlop, menuHoldMs } from "../gestures/gesture-values.ts";

export interface TooltipGestures {
  readonly anchorHandlers: DOMAttributes<HTMLElement>;
  /** Forgets the finger that is down, so that no bubble opens for it. */
  readonly endPress: () => void;
}

/** A finger or pen that rests on the anchor. */
interface Press {
  readonly pointerId: number;
  readonly x: number;
  readonly y: number;
  readonly timer: ReturnType<typeof setTimeout>;
}

/** When a tooltip shows: under the mouse, with the focus of the keys, and after a long press, which then presses nothing. */
export const createTooltipGestures = (setOpen: (open: boolean) => void): TooltipGestures => {
  let press: Press | null = null;
  /** Outlives the press, because its click and its context menu may come after the finger has left. */
  let wasLong = false;

  const endPress = (): void => {
    clearTimeout(press?.timer);
    press = null;
  };
  const abandon = (): void => {
    endPress();
    setOpen(false);
  };
  const onHeld = (): void => {
    wasLong = true;
    setOpen(true);
  };

  return {
    endPress,
    anchorHandlers: {
      onPointerEnter: ({ pointerType }) => {
        if (pointerType === "mouse") setOpen(true);
      },
      onPointerLeave: ({ pointerType }) => (pointerType === "mouse" ? abandon() : endPress()),
      onFocus: ({ target }) => {
        if (!press && target.matches(":focus-visible")) setOpen(true);
      },
      onBlur: () => setOpen(false),
      onPointerDownCapture: ({ pointerType, button, isPrimary, pointerId, clientX, clientY }) => {
        wasLong = false;
        if (pointerType === "mouse" || button !== 0) return;
        if (!isPrimary) return abandon();
        endPress();
        press = { pointerId, x: clientX, y: clientY, timer: setTimeout(onHeld, menuHoldMs) };
      },
      onPointerMoveCapture: ({ pointerId, clientX, clientY }) => {
        if (!press) return;
        if (pointerId !== press.pointerId || exceedsPanSlop(clientX - press.x, clientY - press.y)) abandon();
      },
      onPointerCancelCapture: abandon,
      onPointerUpCapture: (event) => {
        endPress();
        if (wasLong) swallow(event);
      },
      onClickCapture: (event) => {
        // Android sends no click after a long press; one from the keys or a screen reader, much later, is meant.
        if (wasLong && event.detail > 0) swallow(event);
        else setOpen(false);
        wasLong = false;
      },
      onContextMenu: (event) => {
        if (press || wasLong) event.preventDefault();
      },
    },
  };
};

const swallow = (event: SyntheticEvent): void => {
  event.preventDefault();
  event.stopPropagation();
};
