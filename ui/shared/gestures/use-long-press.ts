import { type PointerEvent, useEffect, useEffectEvent, useState } from "react";
import { exceedsPanSlop, menuHoldMs } from "./gesture-values.ts";
import { swallowGhostClick } from "./ghost-click.ts";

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
    let wasLong = false;
    const timer = setTimeout(() => {
      wasLong = true;
      onHeld(start);
    }, menuHoldMs);
    const end = (): void => {
      clearTimeout(timer);
      listening.abort();
    };
    const onMove = ({ clientX, clientY }: PressPlace): void => {
      if (exceedsPanSlop(clientX - start.clientX, clientY - start.clientY)) clearTimeout(timer);
    };
    window.addEventListener("pointermove", onMove, options);
    window.addEventListener("scroll", () => clearTimeout(timer), options);
    window.addEventListener("pointerup", () => wasLong && swallowGhostClick(), options);
    for (const name of ["pointerdown", "pointerup", "pointercancel"]) window.addEventListener(name, end, options);
    return end;
  }, [start]);
  return ({ clientX, clientY }) => setStart({ clientX, clientY });
};
