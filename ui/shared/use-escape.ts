import { useEffect, useEffectEvent } from "react";

/** Takes the Escape key, wherever the focus is. What lies over the panel is asked first, and leaves it nothing. */
export const useEscape = (level: "panel" | "over-panel", onEscape: (event: KeyboardEvent) => void): void => {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== "Escape" || event.defaultPrevented) return;
    // The key is an input method's. Safari ends the composition first, and leaves only the key code to tell.
    if (event.isComposing || event.keyCode === 229) return;
    event.preventDefault();
    if (!event.repeat) onEscape(event);
  });
  useEffect(() => {
    const listening = new AbortController();
    const options = { capture: level === "over-panel", signal: listening.signal };
    document.addEventListener("keydown", (event) => onKeyDown(event), options);
    return () => listening.abort();
  }, [level]);
};
