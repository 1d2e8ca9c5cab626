import { onWindowEvent } from "#engine/shared/window-events.ts";

/** Times the steps of one turn for the diagnostics. It never gets in the turn's way. */
export interface ChatTurnTrace {
  readonly turnId: string;
  mark(event: string, extras?: TraceExtras): void;
  /** Marks an event the first time only. */
  once(event: string): void;
  /** The first end counts; after it only "ui_commit" is still written. */
  finish(event: "complete" | "failed" | "cancelled"): void;
}

export type TraceExtras = Readonly<Record<string, string | number>>;

export interface ChatTraceEvent {
  readonly kind: "chat";
  readonly turnId: string;
  readonly model: string;
  readonly event: string;
  readonly at: number;
  readonly elapsedMs: number;
  readonly sincePreviousMs: number;
  readonly [extra: string]: string | number;
}

export const createChatTrace = (
  turnId: string,
  modelId: string,
  sink: (event: ChatTraceEvent) => void,
): ChatTurnTrace => {
  // A model may carry any name that its user gave it.
  const model = /^[\w.:/-]{1,100}$/.test(modelId) ? modelId : "custom";
  const startedAt = performance.now();
  let previousAt = startedAt;
  let finished = false;
  const seen = new Set<string>();

  const mark: ChatTurnTrace["mark"] = (event, extras) => {
    if (finished && event !== renderedEvent) return;
    const time = performance.now();
    const elapsedMs = Math.round(time - startedAt);
    const sincePreviousMs = Math.round(time - previousAt);
    previousAt = time;
    try {
      sink({ kind: "chat", turnId, model, event, at: Date.now(), elapsedMs, sincePreviousMs, ...extras });
    } catch {
      // It only measures.
    }
  };
  mark("turn_start");

  return {
    turnId,
    mark,
    once: (event) => {
      if (!seen.has(event)) mark(event);
      seen.add(event);
    },
    finish: (event) => {
      mark(event);
      finished = true;
    },
  };
};

const renderedEvent = "ui_commit";
const renderedWaitMs = 5_000;

/** Marks when the interface first showed the card's answer. It may do so a little after the turn has finished. */
export const subscribeToChatRendered = (
  trace: ChatTurnTrace,
  nodeId: string,
): { readonly stop: () => void; readonly finish: () => void } => {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let watching = true;
  const stopListening = onWindowEvent("mossferry:chat-rendered", (renderedId) => {
    if (renderedId !== nodeId) return;
    trace.mark(renderedEvent);
    stop();
  });
  const stop = (): void => {
    watching = false;
    clearTimeout(timer);
    stopListening();
  };
  return {
    stop,
    finish: () => {
      if (watching) timer = setTimeout(stop, renderedWaitMs);
    },
  };
};
