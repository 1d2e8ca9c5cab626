import { type MouseEvent, useLayoutEffect, useRef } from "react";

/** Longer than it takes somebody to press again what they have just pressed. */
const settleMs = 1_000;

/**
 * The handler for the clicks on a row of buttons, of which some come and go. It keeps back those that follow a change of
 * `buttons` too soon: they are meant for the button that was there before.
 */
export const useSettledPlaces = (buttons: string) => {
  const shown = useRef({ buttons, since: Number.NEGATIVE_INFINITY });
  useLayoutEffect(() => {
    if (shown.current.buttons !== buttons) shown.current = { buttons, since: performance.now() };
  }, [buttons]);
  return (click: MouseEvent): void => {
    if (performance.now() - shown.current.since < settleMs) click.stopPropagation();
  };
};
