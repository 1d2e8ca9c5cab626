import { useCallback, useRef, useState } from "react";
import { shareStructure } from "#ui/store/structural-sharing.ts";

/** State for what is read again and again. A reading that says the same as the last renders nothing. */
export const useReading = <Reading>() => {
  const [reading, setReading] = useState<Reading | null>(null);
  const last = useRef<Reading | null>(null);
  const keep = useCallback((read: (last: Reading | null) => Reading): void => {
    const next = shareStructure(last.current, read(last.current));
    // Even a state that stays the same can cost React a render.
    if (next === last.current) return;
    last.current = next;
    setReading(() => next);
  }, []);
  return [reading, keep] as const;
};
