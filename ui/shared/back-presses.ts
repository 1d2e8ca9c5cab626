import { onWindowEvent } from "#engine/shared/window-events.ts";

/**
 * Who is asked first, whatever was opened last: a running guide, then a picture shown over everything, then dialogs and
 * panels, and last the shell with the screens it closes itself.
 */
const levels = ["guide", "viewer", "dialog", "shell"] as const;

export type BackPressLevel = (typeof levels)[number];

/** Answers whether it took the press. */
export type BackPressHandler = () => boolean;

interface Entry {
  readonly level: BackPressLevel;
  readonly handle: BackPressHandler;
}

let entries: readonly Entry[] = [];
let stopListening: (() => void) | null = null;

/**
 * Takes presses of the phone's back button until the answered function is called. Within a level the newest comes first.
 * All stand behind one listener on `window`, where separate ones would be called oldest first.
 */
export const takeBackPresses = (handle: BackPressHandler, level: BackPressLevel = "dialog"): (() => void) => {
  const entry: Entry = { level, handle };
  entries = [entry, ...entries];
  stopListening ??= onWindowEvent("mossferry:platform-back", (press) => {
    if (!press.handled) press.handled = offerPress();
  });
  return () => {
    entries = entries.filter((other) => other !== entry);
    if (entries.length > 0) return;
    stopListening?.();
    stopListening = null;
  };
};

const offerPress = (): boolean => {
  const present = entries;
  return levels.some((level) => present.some((entry) => entry.level === level && entry.handle()));
};
