import type { ThemeSnapshot } from "./theme-choice.ts";
import type { Unsubscribe } from "./unsubscribe.ts";

/** The page has put on another look, and the phone's bars follow. */
export const themeChangedEvent = "mossferry:theme-changed";
/** A recognised long press, which the phone follows with a light tap. */
export const longPressEvent = "mossferry:long-press";

/** The notices that travel over `window`, with their details; null where there is none. */
export interface WindowEvents {
  readonly "mossferry:workspace-changing": null;
  readonly "mossferry:workspace-ready": null;
  readonly "mossferry:accounts-changed": null;
  readonly "mossferry:auth-access-changed": null;
  /** A press of the phone's back button. Whoever takes it sets `handled`; else the app is minimised. */
  readonly "mossferry:platform-back": { handled: boolean };
  /** Whether the app came to the foreground. */
  readonly "mossferry:app-active": boolean;
  readonly [longPressEvent]: null;
  readonly [themeChangedEvent]: ThemeSnapshot;
  /** The id of a card whose answer is on screen. */
  readonly "mossferry:chat-rendered": string;
  readonly "mossferry:canvas-node-opened": { readonly canvasId: string; readonly nodeId: string };
  readonly "mossferry:codex-imported": null;
  readonly "mossferry:guide-focus": GuideFocusRequest | null;
  readonly "mossferry:guide-focus-ready": null;
  readonly "mossferry:guide-viewport-motion": GuideViewportMotion;
  readonly "mossferry:guide-prefill": GuidePrefill;
  readonly "mossferry:guide-message-sent": GuideMessageSent;
  readonly "mossferry:activity-guide-entry": null;
  readonly "mossferry:activity-guide-start": { readonly nodeId: string };
  readonly "mossferry:activity-guide-complete": null;
  readonly "mossferry:activity-guide-end": null;
  readonly "mossferry:search-guide-entry": null;
  readonly "mossferry:search-guide-complete": null;
  /** Cancelable: a listener that prevents the default takes the files over. */
  readonly "mossferry:drop-files": readonly File[];
}

export type WindowEventName = keyof WindowEvents;

type DetailArguments<Name extends WindowEventName> = null extends WindowEvents[Name]
  ? [detail?: WindowEvents[Name]]
  : [detail: WindowEvents[Name]];

/** Dispatches at once; false when a listener prevented the default. */
export const sendWindowEvent = <Name extends WindowEventName>(
  name: Name,
  ...[detail]: DetailArguments<Name>
): boolean => window.dispatchEvent(new CustomEvent(name, { detail: detail ?? null, cancelable: true }));

export const onWindowEvent = <Name extends WindowEventName>(
  name: Name,
  listener: (detail: WindowEvents[Name], event: Event) => void,
): Unsubscribe => {
  const listen = (event: Event): void => listener((event as CustomEvent<WindowEvents[Name]>).detail, event);
  window.addEventListener(name, listen);
  return () => window.removeEventListener(name, listen);
};

/** Asks the canvas to show some cards between two lines of the window, in pixels from its top. */
export interface GuideFocusRequest {
  readonly canvasId: string;
  readonly nodeIds: readonly string[];
  readonly top: number;
  readonly bottom?: number;
  readonly enlarge?: boolean;
}

/** The animation that moves the canvas, and the view it leads from and to. */
export interface GuideViewportMotion {
  readonly animation: Animation;
  readonly start: GuideViewport;
  readonly target: GuideViewport;
}

export interface GuideViewport {
  readonly x: number;
  readonly y: number;
  readonly zoom: number;
}

export interface GuidePrefill {
  readonly canvasId: string;
  readonly nodeId: string;
  readonly step: "followup" | "branch";
}

export interface GuideMessageSent {
  readonly canvasId: string;
  readonly nodeId: string;
  /** The card that the message was sent from; null for the first card of a new canvas. */
  readonly parentId: string | null;
}
