import { SyncBackoff } from "#engine/shared/sync-backoff.ts";

export interface Polling<Result> {
  readonly read: () => Promise<Result>;
  readonly onResult?: (result: Result) => void;
  readonly onFailure?: (error: unknown) => void;
  /** From the end of a read to the next one, which may depend on how long it took. */
  readonly pauseMs: (tookMs: number) => number;
  /** Begins with the pause instead of a read. */
  readonly pauseFirst?: boolean;
}

const shortestPauseMs = 100;

/**
 * Reads again and again, never twice at once, until the returned function is called; a result that comes after that is
 * dropped. After failures in a row the pauses grow.
 */
export const startPolling = <Result>(polling: Polling<Result>, backoff = new SyncBackoff()): (() => void) => {
  const { read, onResult, onFailure, pauseMs, pauseFirst = false } = polling;
  let stopped = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const readOnce = async (): Promise<void> => {
    try {
      const result = await read();
      backoff.success();
      if (!stopped) onResult?.(result);
    } catch (error) {
      backoff.failure();
      if (!stopped) onFailure?.(error);
    }
  };

  const cycle = async (): Promise<void> => {
    const startedAt = performance.now();
    await readOnce();
    if (!stopped) pause(performance.now() - startedAt);
  };

  const pause = (tookMs: number): void => {
    timer = setTimeout(cycle, Math.max(shortestPauseMs, pauseMs(tookMs), backoff.remaining()));
  };

  if (pauseFirst) pause(0);
  else void cycle();
  return () => {
    stopped = true;
    clearTimeout(timer);
  };
};

/** For a read at regular times, however long each takes. */
export const every =
  (periodMs: number): Polling<unknown>["pauseMs"] =>
  (tookMs) =>
    periodMs - tookMs;
