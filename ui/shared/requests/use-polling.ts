import { useEffect, useEffectEvent } from "react";
import { type Polling, startPolling } from "./start-polling.ts";

/** Polls while there is a key, and starts afresh, at once, when it changes. The handlers are always the newest. */
export const usePolling = <Result>(key: string | null, polling: Polling<Result>): void => {
  const read = useEffectEvent(() => polling.read());
  const onResult = useEffectEvent((result: Result) => polling.onResult?.(result));
  const onFailure = useEffectEvent((error: unknown) => polling.onFailure?.(error));
  const pauseMs = useEffectEvent((tookMs: number) => polling.pauseMs(tookMs));
  const { pauseFirst = false } = polling;
  useEffect(() => {
    if (key === null) return undefined;
    return startPolling({
      read: () => read(),
      onResult: (result) => onResult(result),
      onFailure: (error) => onFailure(error),
      pauseMs: (tookMs) => pauseMs(tookMs),
      pauseFirst,
    });
  }, [key, pauseFirst]);
};
