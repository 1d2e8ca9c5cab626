import { flushSync } from "react-dom";
import { nextTask, wait } from "#engine/shared/async.ts";

export interface DrawingPace {
  /** Makes the change at once if the page has rested, else with the next drawing. A newer one of the same key replaces it. */
  offer(key: string, change: () => void): void;
  /** Makes all that wait, for something that must come after them. */
  flush(): void;
}

/** Of the time that a drawing took, so many times are left to keys and fingers before the next. */
const restFactor = 2;
const maxRestMs = 200;
/** A key does not notice a drawing that is shorter. */
const briefDrawingMs = 16;
/** For so long after a key, the next is expected. */
const typingMs = 500;

/**
 * Draws growing texts as often as the device can afford: every piece on a fast one, several at a time on a slow one,
 * which would else do nothing but draw and still fall behind the answer. What waits when the signal aborts is dropped.
 */
export const createDrawingPace = (signal: AbortSignal): DrawingPace => {
  const waiting = new Map<string, () => void>();
  const untilGapInTyping = watchTyping(signal);
  let isDrawing = false;

  const flush = (): void => {
    const changes = [...waiting.values()];
    waiting.clear();
    for (const change of changes) change();
  };

  const draw = async (): Promise<void> => {
    isDrawing = true;
    try {
      while (waiting.size > 0 && !signal.aborted) {
        const renderingMs = timeOf(() => flushSync(flush));
        const [layoutMs, paintingMs] = await Promise.all([timeOfLayout(), timeOfNextFrame()]);
        const drawingMs = renderingMs + layoutMs + paintingMs;
        await wait(Math.min(maxRestMs, restFactor * drawingMs));
        if (drawingMs > briefDrawingMs) await untilGapInTyping();
      }
    } finally {
      isDrawing = false;
    }
  };

  return {
    offer: (key, change) => {
      waiting.set(key, change);
      if (!isDrawing) void draw();
    },
    flush,
  };
};

/**
 * A drawing that has begun cannot make way for a key. So while somebody types, it begins when a key has just been shown:
 * then the next is furthest away.
 */
const watchTyping = (signal: AbortSignal): (() => Promise<void>) => {
  let typesUntil = 0;
  let wake = (): void => {};
  const onInput = (): void => {
    typesUntil = performance.now() + typingMs;
    wake();
  };
  document.addEventListener("input", onInput, { signal, capture: true });

  return async () => {
    const leftMs = typesUntil - performance.now();
    if (leftMs <= 0) return;
    const nextKey = new Promise<void>((done) => {
      wake = done;
    });
    await Promise.race([nextKey, wait(leftMs)]);
    await new Promise(requestAnimationFrame);
    await nextTask();
  };
};

const timeOf = (work: () => void): number => {
  const start = performance.now();
  work();
  return performance.now() - start;
};

/** In a task of its own: with a new formula, layout and painting in one would keep a key waiting for long. */
const timeOfLayout = async (): Promise<number> => {
  // An ordinary task would come after the frame that fell due during the rendering.
  await (globalThis.scheduler?.postTask(() => {}, { priority: "user-blocking" }) ?? nextTask());
  return timeOf(() => document.body.getBoundingClientRect());
};

/** Without the wait for the screen. */
const timeOfNextFrame = async (): Promise<number> => {
  await new Promise(requestAnimationFrame);
  const start = performance.now();
  await nextTask();
  return performance.now() - start;
};
