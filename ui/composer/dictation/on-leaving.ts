import { isComposing } from "#ui/shared/dismiss/dismiss-stack.ts";

/**
 * Calls back when the app goes out of sight, and for Escape: before anything else hears of the key, or with "last" only
 * when nothing else has taken it.
 */
export const onLeaving = (leave: () => void, turn: "first" | "last"): (() => void) => {
  const listening = new AbortController();
  const { signal } = listening;
  const onKey = (event: KeyboardEvent): void => {
    if (event.key !== "Escape" || event.defaultPrevented || isComposing(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    leave();
  };
  document.addEventListener("keydown", onKey, { capture: turn === "first", signal });
  document.addEventListener("visibilitychange", () => document.hidden && leave(), { signal });
  window.addEventListener("pagehide", leave, { signal });
  return () => listening.abort();
};
