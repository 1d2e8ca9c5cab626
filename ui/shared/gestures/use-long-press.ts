import { type PointerEvent, useEffect, useEffectEvent, useState } from "react";
import { exceedsPanSlop } from "./gesture-values.ts";

const holdMs = 500;

interface PressPlace {
  readonly clientX: number;
  readonly clientY: number;
}

/** Returns the handler for the start of a press. One that then rests for half a second has been a long one. */
export const useLongPress = (onLongPress: (place: PressPlace) => void): ((event: PointerEvent) => void) => {
  const [start, setStart] = useState<PressPlace | null>(null);
  const onHeld = useEffectEvent(onLongPress);
  useEffect(() => {
    if (!start) return;
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    const timer = setTimeout(() => onHeld(start), holdMs);
    const end = (): void => {
      clearTimeout(timer);
      listening.abort();
    };
    for (const name of ["pointerdown", "pointerup", "pointercancel", "scroll"]) {
      window.addEventListener(name, end, options);
    }
    window.addEventListener(
      "pointermove",
      ({ clientX, clientY }) => exceedsPanSlop(clientX - start.clientX, clientY - start.clientY) && end(),
      options,
    );
    return end;
  }, [start]);
  return ({ clientX, clientY }) => setStart({ clientX, clientY });
};
