import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import { onWindowEvent } from "#engine/shared/window-events.ts";

/**
 * Who is asked first, whatever was opened last: a running guide, then a picture shown over everything, then dialogs,
 * panels and menus, and last the shell with the screens it closes itself.
 */
const levels = ["guide", "viewer", "dialog", "shell"] as const;

export type DismissLevel = (typeof levels)[number];

/** A press of the phone's back button, or of the Escape key while `target` had the focus. */
export interface DismissPress {
  readonly by: "back" | "escape";
  readonly target: EventTarget | null;
}

/** Returns whether it took the press. */
export type DismissHandler = (press: DismissPress) => boolean;

interface Entry {
  readonly level: DismissLevel;
  readonly handle: DismissHandler;
}

let entries: readonly Entry[] = [];
let stopListening: (() => void) | null = null;

/**
 * Takes presses of Back and Escape until the returned function is called. Within a level the newest comes first.
 * All stand behind one listener on `window`, where separate ones would be called oldest first.
 */
export const subscribeToDismiss = (handle: DismissHandler, level: DismissLevel = "dialog"): Unsubscribe => {
  const entry: Entry = { level, handle };
  entries = [entry, ...entries];
  stopListening ??= listen();
  return () => {
    entries = entries.filter((other) => other !== entry);
    if (entries.length > 0) return;
    stopListening?.();
    stopListening = null;
  };
};

/** Closes the open dialogs with all that lies over them, the newest first. Those that are busy stay. */
export const closeModalDialogs = (): void => {
  for (const { level, handle } of entries) if (level !== "shell") handle({ by: "back", target: null });
};

const offerPress = (press: DismissPress): boolean => {
  const present = entries;
  return levels.some((level) => present.some((entry) => entry.level === level && entry.handle(press)));
};

const listen = (): (() => void) => {
  const stopBack = onWindowEvent("mossferry:platform-back", (press) => {
    if (!press.handled) press.handled = offerPress({ by: "back", target: null });
  });

  let escapeTaken = false;
  const onKeyDown = (event: KeyboardEvent): void => {
    if (event.key !== "Escape" || event.defaultPrevented || isComposing(event)) return;
    // A key held down closes one thing, not one after another.
    if (!event.repeat) escapeTaken = offerPress({ by: "escape", target: event.target });
    if (!escapeTaken) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener("keydown", onKeyDown, true);
  return () => {
    stopBack();
    window.removeEventListener("keydown", onKeyDown, true);
  };
};

/** Whether the key is an input method's. Safari ends the composition first, and leaves only the key code to tell. */
export const isComposing = (event: KeyboardEvent): boolean => event.isComposing || event.keyCode === 229;
