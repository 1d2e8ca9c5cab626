import { type MouseEvent, type PointerEvent, useRef } from "react";

/** Asks every open modal dialog to close, the last first, as Escape would. One that prevents "cancel" decides itself. */
export const closeModalDialogs = (): void => {
  for (const dialog of [...document.querySelectorAll<HTMLDialogElement>("dialog:modal")].reverse()) {
    if (dialog.dispatchEvent(new Event("cancel", { cancelable: true }))) dialog.close();
  }
};

/**
 * Handlers for a modal `dialog` element that report a press on its backdrop. The press must begin and end there:
 * selecting text and letting go outside also ends in a click on the dialog.
 */
export const useBackdropPress = (onPress: () => void) => {
  const beganOnBackdrop = useRef(false);
  return {
    onPointerDown: (event: PointerEvent<HTMLDialogElement>): void => {
      beganOnBackdrop.current = isOnBackdrop(event);
    },
    onClick: (event: MouseEvent<HTMLDialogElement>): void => {
      const pressed = beganOnBackdrop.current && isOnBackdrop(event);
      beganOnBackdrop.current = false;
      if (pressed) onPress();
    },
  };
};

/** The backdrop is no element: its events name the dialog, and lie outside its rectangle. */
const isOnBackdrop = ({ target, currentTarget, clientX, clientY }: MouseEvent<HTMLDialogElement>): boolean => {
  if (target !== currentTarget) return false;
  const { left, right, top, bottom } = currentTarget.getBoundingClientRect();
  return clientX < left || clientX > right || clientY < top || clientY > bottom;
};
