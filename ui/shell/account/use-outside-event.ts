import { type RefObject, useEffect, useEffectEvent } from "react";

/** Tells of presses, or of the focus arriving, anywhere but in the element. */
export const useOutsideEvent = (
  element: RefObject<HTMLElement | null>,
  name: "pointerdown" | "focusin",
  onOutside: () => void,
): void => {
  const look = useEffectEvent(({ target }: Event) => {
    if (target instanceof Node && !element.current?.contains(target)) onOutside();
  });
  useEffect(() => {
    const listening = new AbortController();
    document.addEventListener(name, (event) => look(event), { capture: true, signal: listening.signal });
    return () => listening.abort();
  }, [name]);
};
