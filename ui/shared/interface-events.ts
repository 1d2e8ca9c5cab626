import { createWindowEvents } from "#engine/shared/window-events.ts";

/** What parts of the interface that do not know each other tell each other, with the details; null where there is none. */
export interface InterfaceEvents {
  readonly "mossferry:auth-access-changed": null;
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

export const { send: sendInterfaceEvent, on: onInterfaceEvent } = createWindowEvents<InterfaceEvents>();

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
