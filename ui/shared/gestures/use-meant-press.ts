import { type MouseEvent, useLayoutEffect, useRef } from "react";
import { pressSource } from "./use-press.ts";

/** Longer than it takes somebody to press again what they have just pressed. */
const pressAgainMs = 1_000;
/** A finger that comes down this soon after a change was on its way before it. */
const onItsWayMs = 300;

const never = Number.NEGATIVE_INFINITY;

let downAt = never;
const noteDown = (): void => {
  downAt = performance.now();
};

/**
 * For a place whose buttons change, or whose only button does: tells whether a press there is meant for the present
 * `meaning`, and so may act. A second press is meant for what the first has changed. A finger that was on its way is meant
 * for what has just changed by itself, but not for what was typed, since whoever types sees what comes of it.
 */
export const useMeantPress = (meaning: string): ((press: MouseEvent) => boolean) => {
  const changed = useRef({ to: meaning, at: never });
  const pressed = useRef({ for: meaning, at: never });

  // However many places there are, the window has this listener once.
  useLayoutEffect(() => window.addEventListener("pointerdown", noteDown, { capture: true }), []);
  useLayoutEffect(() => {
    if (changed.current.to === meaning) return;
    changed.current = { to: meaning, at: performance.now() };
    // Also hears of the very letter that made the change: React shows that before the event gets to the window.
    const forget = (): void => {
      changed.current.at = never;
    };
    window.addEventListener("input", forget);
    return () => window.removeEventListener("input", forget);
  }, [meaning]);

  return (press) => {
    const at = pressSource(press) === "keyboard" ? performance.now() : downAt;
    const isSecond = pressed.current.for !== meaning && at - pressed.current.at < pressAgainMs;
    if (isSecond || changed.current.at > at - onItsWayMs) return false;
    pressed.current = { for: meaning, at };
    return true;
  };
};
