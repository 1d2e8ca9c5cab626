import { onWindowEvent } from "#engine/shared/window-events.ts";

export interface PacedEmitter {
  push(text: string): void;
  /** Without pacing, all that waits goes out at once, and so does whatever comes. */
  setPacing(on: boolean): void;
  /** Resolves when nothing waits any more. */
  drain(): Promise<void>;
  /** Drops what waits. Nothing goes out from now on. */
  cancel(): void;
}

const pacingIntervalMs = 20;
const pacingCodePointsPerTick = 4;

/**
 * Lets streamed text go only while somebody looks. What came in the meantime goes out in one piece when the page is back,
 * or with the last of the text. After `drain` or `cancel` it no longer watches the page.
 */
export const createVisiblePacedEmitter = (emit: (text: string) => void): PacedEmitter => {
  let appActive = true;
  let hidden = document.hidden;
  let unseen = "";
  const paced = createPacedEmitter((text) => {
    if (hidden) unseen += text;
    else emit(text);
  });
  const showUnseen = (): void => {
    const text = unseen;
    unseen = "";
    if (text) emit(text);
  };
  const update = (): void => {
    hidden = !appActive || document.hidden;
    paced.setPacing(!hidden);
    if (!hidden) showUnseen();
  };
  const stopWatchingApp = onWindowEvent("mossferry:app-active", (active) => {
    appActive = active;
    update();
  });
  document.addEventListener("visibilitychange", update);
  const stopWatching = (): void => {
    stopWatchingApp();
    document.removeEventListener("visibilitychange", update);
  };
  update();

  return {
    push: paced.push,
    setPacing: paced.setPacing,
    drain: async () => {
      await paced.drain();
      stopWatching();
      showUnseen();
    },
    cancel: () => {
      stopWatching();
      unseen = "";
      paced.cancel();
    },
  };
};

/** Lets text go at an even pace, however it arrives. */
const createPacedEmitter = (emit: (text: string) => void): PacedEmitter => {
  /** Code points; those before `next` are gone. */
  let queue: string[] = [];
  let next = 0;
  let pacing = true;
  let cancelled = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waiting: (() => void)[] = [];

  const release = (count: number): void => {
    clearTimeout(timer);
    timer = undefined;
    const text = queue.slice(next, next + count).join("");
    next += count;
    if (next >= queue.length) dropQueue();
    else if (next >= 1_024 && next * 2 >= queue.length) {
      // Now and then, so that a long text is not copied with every few of its characters.
      queue = queue.slice(next);
      next = 0;
    }
    if (text) emit(text);
    proceed();
  };
  const proceed = (): void => {
    if (queue.length > 0) {
      timer ??= setTimeout(release, pacingIntervalMs, pacingCodePointsPerTick);
      return;
    }
    for (const drained of waiting) drained();
    waiting = [];
  };
  const dropQueue = (): void => {
    queue = [];
    next = 0;
  };

  return {
    push: (text) => {
      if (cancelled || !text) return;
      if (!pacing) return emit(text);
      for (const character of text) queue.push(character);
      proceed();
    },
    setPacing: (on) => {
      pacing = on;
      if (!on) release(queue.length);
    },
    drain: () =>
      new Promise((drained) => {
        waiting.push(drained);
        proceed();
      }),
    cancel: () => {
      cancelled = true;
      clearTimeout(timer);
      dropQueue();
      proceed();
    },
  };
};
