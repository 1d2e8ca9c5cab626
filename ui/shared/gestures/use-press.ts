import { type MouseEvent, type PointerEvent, useRef } from "react";
import { exceedsPanSlop } from "./gesture-values.ts";
import { lateClickMs, swallowGhostClick } from "./ghost-click.ts";

export type PressSource = "pointer" | "keyboard";

type ButtonPointerEvent = PointerEvent<HTMLButtonElement>;
type PointerPlace = Pick<PointerEvent, "pointerId" | "clientX" | "clientY">;

/**
 * The handlers of a button that acts as soon as a finger lifts, and on every other click. Phones hold the click back, or
 * drop it when the keyboard moves the button under the finger.
 */
export const usePress = (act: (event: MouseEvent<HTMLButtonElement>) => unknown) => {
  const press = useRef<PointerPlace | null>(null);
  const touchedAt = useRef<number | null>(null);
  return {
    onPointerDown: (event: ButtonPointerEvent): void => {
      const { pointerId, clientX, clientY } = event;
      press.current = isPrimaryTouch(event) && !press.current ? { pointerId, clientX, clientY } : null;
    },
    onPointerMove: (event: ButtonPointerEvent): void => {
      if (!isSamePointerTap(press.current, event)) press.current = null;
    },
    onPointerLeave: (): void => {
      press.current = null;
    },
    onPointerCancel: (event: ButtonPointerEvent): void => {
      press.current = null;
      touchedAt.current = event.timeStamp;
    },
    onPointerUp: (event: ButtonPointerEvent): void => {
      if (!isPrimaryTouch(event)) return;
      const isTap = isSamePointerTap(press.current, event) && endsOnButton(event);
      press.current = null;
      touchedAt.current = event.timeStamp;
      event.preventDefault();
      if (!isTap || event.currentTarget.disabled) return;
      // The button itself ignores it below, but others around still want to know what was pressed.
      swallowGhostClick(event.currentTarget);
      act(event);
    },
    onClick: (event: MouseEvent<HTMLButtonElement>): void => {
      if (!isClickAfterTouch(event, touchedAt.current)) act(event);
    },
  };
};

/** A click made with the keyboard, or by a screen reader, counts no presses. */
export const pressSource = ({ type, detail }: MouseEvent): PressSource =>
  type === "click" && detail === 0 ? "keyboard" : "pointer";

const isPrimaryTouch = ({ pointerType, button }: PointerEvent): boolean =>
  (pointerType === "touch" || pointerType === "pen") && button === 0;

const isSamePointerTap = (press: PointerPlace | null, now: PointerPlace): boolean =>
  press?.pointerId === now.pointerId && !exceedsPanSlop(now.clientX - press.clientX, now.clientY - press.clientY);

const endsOnButton = ({ currentTarget, clientX, clientY }: ButtonPointerEvent): boolean => {
  const { left, right, top, bottom } = currentTarget.getBoundingClientRect();
  return clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
};

const isClickAfterTouch = (click: MouseEvent, touchedAt: number | null): boolean =>
  pressSource(click) === "pointer" && touchedAt !== null && click.timeStamp - touchedAt <= lateClickMs;
