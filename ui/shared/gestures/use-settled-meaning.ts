import { useEffect, useState } from "react";

/** Longer than it takes somebody to press again what they have just pressed. */
const settleMs = 1_000;

/**
 * Whether a press may act at a place whose buttons change, or whose only button does. One that follows too soon on a change
 * of `meaning` was meant for what was there before.
 */
export const useSettledMeaning = (meaning: string): boolean => {
  const [settled, setSettled] = useState<string | null>(meaning);
  useEffect(() => {
    const timer = setTimeout(setSettled, settleMs, meaning);
    return () => {
      clearTimeout(timer);
      setSettled(null);
    };
  }, [meaning]);
  return settled === meaning;
};
