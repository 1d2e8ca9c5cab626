import type { Unsubscribe } from "./unsubscribe.ts";

/** The engine's events and what each carries. One hub serves one account's workspace. */
export interface EngineEvents {
  readonly nodeDelta: NodeDeltaEvent;
  readonly nodeReasoningDelta: NodeDeltaEvent;
  /** May come twice for one card; the second is an update of the first. */
  readonly nodeDone: NodeDoneEvent;
  readonly nodeError: NodeErrorEvent;
  readonly nodeMediaStatus: NodeMediaStatusEvent;
  readonly canvasUpdated: CanvasView;
  readonly remoteDeliveryProgress: RemoteDeliveryProgressEvent;
  readonly syncStatus: SyncStatusEvent;
  readonly authResult: AuthResultEvent;
}

export type EngineEventName = keyof EngineEvents;

/** Delivers each event at once, in the order of subscription. A listener that fails does not stop the others. */
export class EventHub {
  readonly #listeners = new Map<string, Set<Subscription>>();

  on<Name extends EngineEventName>(name: Name, listener: (event: EngineEvents[Name]) => void): Unsubscribe {
    // A record of its own for each subscription, so that one listener may subscribe twice.
    const subscription: Subscription = { listener: listener as Subscription["listener"] };
    const subscriptions = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, subscriptions.add(subscription));
    return () => {
      subscriptions.delete(subscription);
      if (subscriptions.size === 0 && this.#listeners.get(name) === subscriptions) this.#listeners.delete(name);
    };
  }

  emit<Name extends EngineEventName>(name: Name, event: EngineEvents[Name]): void {
    for (const { listener } of [...(this.#listeners.get(name) ?? [])]) {
      try {
        listener(event);
      } catch (error) {
        // Whoever emits has nothing to do with a listener's fault.
        console.error(`处理事件 ${name} 失败`, error);
      }
    }
  }
}

/** Ends a subscription: from then on the listener is not called. */

interface Subscription {
  readonly listener: (event: EngineEvents[EngineEventName]) => void;
}

export interface NodeDeltaEvent {
  readonly nodeId: string;
  readonly chunk: string;
  /** All pieces up to this one, for whoever has missed some. */
  readonly textSoFar: string;
}

export interface NodeDoneEvent {
  readonly nodeId: string;
  readonly canvasId: string;
  readonly parentId: string | null;
  readonly assistantMessage: string;
  readonly reasoningMessage: string;
  readonly usage: TokenUsage | null;
  readonly sources: readonly SourceLink[];
}

export interface NodeErrorEvent {
  readonly nodeId: string;
  readonly canvasId?: string;
  readonly message: string;
  readonly cancelled: boolean;
  readonly assistantMessage: string;
  readonly reasoningMessage: string;
}

/** The search for pictures that go with an answer. */
export interface NodeMediaStatusEvent {
  readonly nodeId: string;
  readonly status: "searching" | "ready" | "found" | "empty" | "failed" | "idle";
  readonly reason?: "timeout" | "rate_limited" | "network" | "unknown" | "persist";
}

export interface RemoteDeliveryProgressEvent {
  /** The id of the delivery, not of a card. */
  readonly nodeId: string;
  readonly progress: DeliveryProgress;
}

export interface DeliveryProgress {
  readonly phase: "preparing" | "uploading" | "submitting" | "queued" | "receiving" | "downloading" | "saving";
  readonly percent?: number;
  readonly uploadPercent?: number;
}

export interface SyncStatusEvent {
  readonly syncing: boolean;
  readonly lastSyncAt: number | null;
  readonly dataChangedAt: number | null;
  readonly error: string | null;
  readonly warning: string | null;
  readonly attachmentIssues: readonly AttachmentIssue[];
  readonly pendingReason: "missing-records" | "attachments" | "remote-updates" | null;
}

/** An attachment whose cloud copy has the wrong size or content. */
export interface AttachmentIssue {
  readonly file: string;
  readonly name: string;
  readonly canvasId: string;
  readonly canvasTitle: string;
  readonly nodeId: string;
  readonly message: string;
}

export interface AuthResultEvent {
  readonly ok: boolean;
  readonly message: string;
  readonly confirmLocalDataOwnership?: boolean;
}

export interface CanvasView {
  readonly id: string;
  readonly title: string;
  readonly webSearch: boolean;
  readonly responseMediaEnabled: boolean;
  readonly thinkingEnabled: boolean;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface TokenUsage {
  readonly inputTokens?: number;
  readonly outputTokens?: number;
  readonly totalTokens?: number;
}

/** A web page that an answer rests on. Pictures found for an answer add fields of their own. */
export interface SourceLink {
  readonly url: string;
  readonly title?: string;
}
