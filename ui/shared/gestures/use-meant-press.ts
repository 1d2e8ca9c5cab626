import { type MouseEvent, useLayoutEffect, useRef } from "react";
import { pressSource } from "./use-press.ts";

/** Longer than it takes somebody to press again what they have just pressed, or waited for. */
export const pressAgainMs = 1_000;
/** A finger that comes down this soon after a change was on its way before it. */
const onItsWayMs = 300;

const never = Number.NEGATIVE_INFINITY;

const nowhere = { at: never, x: 0, y: 0 };
/** The last finger that came down. */
let finger = nowhere;
/** The last that acted, until one comes down elsewhere. The buttons there may be new ones since, as when a panel opens. */
let acted = { ...nowhere, for: "" };

const noteDown = ({ clientX: x, clientY: y }: PointerEvent): void => {
  finger = { at: performance.now(), x, y };
  if (!isSameSpot(acted, finger)) acted = { ...nowhere, for: "" };
};

const isSameSpot = (one: typeof finger, other: typeof finger): boolean =>
  Math.hypot(one.x - other.x, one.y - other.y) < 24;

/**
 * For a place whose buttons change, or whose only button does: tells whether a press there is meant for the present
 * `meaning`, and so may act. A second press is meant for what the first has changed, however long that took, unless one has
 * turned to something else meanwhile. A finger that was on its way is meant for what has just changed by itself, but not
 * for what was typed, since whoever types sees what comes of it.
 */
export const useMeantPress = (meaning: string): ((press: MouseEvent) => boolean) => {
  const changed = useRef({ to: meaning, at: never });
  /** A press is done when the place changes for the first time after it. */
  const pressed = useRef({ for: meaning, at: never, doneAt: never, finger });

  // However many places there are, the window has this listener once.
  useLayoutEffect(() => window.addEventListener("pointerdown", noteDown, { capture: true }), []);
  useLayoutEffect(() => {
    if (changed.current.to === meaning) return;
    const now = performance.now();
    const { current: press } = pressed;
    changed.current = { to: meaning, at: now };
    press.doneAt = Math.min(press.doneAt, isSameSpot(press.finger, finger) ? now : press.at);
    // Also hears of the very letter that made the change: React shows that before the event gets to the window.
    const forget = (): void => {
      changed.current.at = never;
      press.doneAt = press.at;
    };
    window.addEventListener("input", forget);
    return () => window.removeEventListener("input", forget);
  }, [meaning]);

  return (press) => {
    const isByKeys = pressSource(press) === "keyboard";
    const at = isByKeys ? performance.now() : finger.at;
    const isSecond = pressed.current.for !== meaning && at - pressed.current.doneAt < pressAgainMs;
    const isSecondHere = !isByKeys && acted.for !== meaning && at - acted.at < pressAgainMs;
    if (isSecond || isSecondHere || changed.current.at > at - onItsWayMs) return false;
    pressed.current = { for: meaning, at, doneAt: Number.POSITIVE_INFINITY, finger };
    if (!isByKeys) acted = { ...finger, for: meaning };
    return true;
  };
};
