import { createSerialQueue, type SerialQueue } from "#engine/shared/async.ts";
import { createRefreshThrottle, type RefreshThrottle } from "./account/refresh-throttle.ts";
import { CanvasLoadTracker } from "./canvases/canvas-load-tracker.ts";
import { EarlyStreamBuffer } from "./cards/early-stream-buffer.ts";
import { PendingSendGuard } from "./cards/pending-send-guard.ts";
import { UnlistedCards } from "./cards/unlisted-cards.ts";
import { RequestOrder } from "./request-order.ts";
import type { OnReturned } from "./sending/send-types.ts";

/**
 * What the actions share and no view looks at. It lasts as long as one account is on screen: an action takes it before
 * its first wait, and drops its result when it finds it `ended` afterwards.
 */
export interface StoreSession {
  ended: boolean;
  initRun: Promise<void> | null;
  readonly canvasListRequests: RequestOrder;
  readonly unreadRequests: RequestOrder;
  readonly providerRequests: RequestOrder;
  readonly settingsRequests: RequestOrder;
  readonly providerRefreshThrottle: RefreshThrottle;
  readonly canvasLoadRequests: CanvasLoadTracker;
  /** Outdated once the user has turned to another conversation than that for which they import. */
  readonly codebaseImports: RequestOrder;
  readonly pendingSends: PendingSendGuard;
  readonly earlyStreamEvents: EarlyStreamBuffer;
  readonly unlistedCards: UnlistedCards;
  /** Of the messages on their way to a computer, by their placeholders. See `SendArguments`. */
  readonly onReturned: Map<string, OnReturned>;
  /** Moves and sizes are written one after the other, and so are the steps back. */
  readonly geometrySaves: SerialQueue;
  readonly undos: SerialQueue;
  /** By the deletion's token. */
  readonly finalizeTimers: Map<string, ReturnType<typeof setTimeout>>;
  readonly finalizeRuns: Map<string, Promise<boolean>>;
  /** The last save of each card that is being written by hand. */
  readonly manualEditChains: Map<string, Promise<boolean>>;
}

const createSession = (): StoreSession => ({
  ended: false,
  initRun: null,
  canvasListRequests: new RequestOrder(),
  unreadRequests: new RequestOrder(),
  providerRequests: new RequestOrder(),
  settingsRequests: new RequestOrder(),
  providerRefreshThrottle: createRefreshThrottle(),
  canvasLoadRequests: new CanvasLoadTracker(),
  codebaseImports: new RequestOrder(),
  pendingSends: new PendingSendGuard(),
  earlyStreamEvents: new EarlyStreamBuffer(),
  unlistedCards: new UnlistedCards(),
  onReturned: new Map(),
  geometrySaves: createSerialQueue(),
  undos: createSerialQueue(),
  finalizeTimers: new Map(),
  finalizeRuns: new Map(),
  manualEditChains: new Map(),
});

let current = createSession();

export const storeSession = (): StoreSession => current;

export const renewStoreSession = (): void => {
  current.ended = true;
  for (const timer of current.finalizeTimers.values()) clearTimeout(timer);
  current = createSession();
};
