import type { ThemeSnapshot } from "./theme-choice.ts";
import type { Unsubscribe } from "./unsubscribe.ts";

/** The page has put on another look, and the phone's bars follow. */
export const themeChangedEvent = "mossferry:theme-changed";
/** A recognised long press, which the phone follows with a light tap. */
export const longPressEvent = "mossferry:long-press";

/** What the engine and the interface tell each other over `window`, with the details; null where there is none. */
interface WindowEvents {
  readonly "mossferry:workspace-changing": null;
  readonly "mossferry:workspace-ready": null;
  readonly "mossferry:accounts-changed": null;
  /** A press of the phone's back button. Whoever takes it sets `handled`; else the app is minimised. */
  readonly "mossferry:platform-back": { handled: boolean };
  /** Whether the app came to the foreground. */
  readonly "mossferry:app-active": boolean;
  readonly [longPressEvent]: null;
  readonly [themeChangedEvent]: ThemeSnapshot;
  /** The id of a card whose answer is on screen. */
  readonly "mossferry:chat-rendered": string;
}

/** Notices of one kind, each known by its name, with the two functions that send and hear them. */
export const createWindowEvents = <Events extends object>() => ({
  /** Dispatches at once; false when a listener prevented the default. */
  send: <Name extends keyof Events & string>(name: Name, ...[detail]: DetailArguments<Events[Name]>): boolean =>
    window.dispatchEvent(new CustomEvent(name, { detail: detail ?? null, cancelable: true })),

  on: <Name extends keyof Events & string>(
    name: Name,
    listener: (detail: Events[Name], event: Event) => void,
  ): Unsubscribe => {
    const listen = (event: Event): void => listener((event as CustomEvent<Events[Name]>).detail, event);
    window.addEventListener(name, listen);
    return () => window.removeEventListener(name, listen);
  },
});

type DetailArguments<Detail> = null extends Detail ? [detail?: Detail] : [detail: Detail];

export const { send: sendWindowEvent, on: onWindowEvent } = createWindowEvents<WindowEvents>();
