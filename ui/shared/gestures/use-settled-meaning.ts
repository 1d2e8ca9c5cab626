import { useCallback, useLayoutEffect, useRef } from "react";

/** Longer than it takes somebody to press again what they have just pressed. */
const settleMs = 1_000;

/**
 * Tells whether a press may act at a place whose buttons change, or whose only button does. One that follows too soon on a
 * change of `meaning` was meant for what was there before.
 */
export const useSettledMeaning = (meaning: string): (() => boolean) => {
  const shown = useRef({ meaning, since: Number.NEGATIVE_INFINITY });
  useLayoutEffect(() => {
    if (shown.current.meaning !== meaning) shown.current = { meaning, since: performance.now() };
  }, [meaning]);
  return useCallback(() => performance.now() - shown.current.since >= settleMs, []);
};
