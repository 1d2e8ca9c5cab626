import { useCallback, useLayoutEffect, useRef, useState } from "react";
import { messageOf } from "#engine/shared/errors.ts";

export interface ScopedRequest {
  readonly busy: boolean;
  /** Why the last request failed. */
  readonly error: string | null;
  /** Hands the result on, if by then anybody still waits for it. It never fails itself. */
  readonly run: <Result>(
    work: (signal: AbortSignal) => Promise<Result>,
    onResult: (result: Result) => void,
  ) => Promise<void>;
  /** Nobody waits any more: the dialog has closed, or what it showed has gone. Forgets the last error too. */
  readonly drop: () => void;
  /** Also true for a request that was dropped and has not ended yet. */
  readonly isUnderWay: () => boolean;
}

interface Progress {
  readonly scope: string;
  readonly busy: boolean;
  readonly error: string | null;
}

/**
 * For results that may come too late. They belong to a scope, such as a card or a computer: once it changes, or the
 * component goes, they count for nothing, and neither do their errors. Of two requests the newer wins; with
 * `oneAtATime`, a request is not even begun while another is awaited.
 */
export const useScopedRequest = (scope = "", { oneAtATime = false } = {}): ScopedRequest => {
  const idle: Progress = { scope, busy: false, error: null };
  const [progress, setProgress] = useState(idle);
  // Whoever comes back to a scope finds it at rest: what it was busy with has been abandoned.
  if (progress.scope !== scope) setProgress(idle);
  const { busy, error } = progress.scope === scope ? progress : idle;
  const currentScope = useRef(scope);
  const awaited = useRef<AbortController | null>(null);
  const running = useRef(0);

  const abandon = useCallback((): void => {
    awaited.current?.abort();
    awaited.current = null;
  }, []);
  useLayoutEffect(() => {
    currentScope.current = scope;
    return abandon;
  }, [abandon, scope]);

  const run = useCallback<ScopedRequest["run"]>(
    async (work, onResult) => {
      // Whoever asks after a wait may ask for a scope that is gone.
      if (scope !== currentScope.current || (oneAtATime && awaited.current)) return;
      abandon();
      const request = new AbortController();
      awaited.current = request;
      running.current += 1;
      setProgress({ scope, busy: true, error: null });
      let failure: string | null = null;
      try {
        const result = await work(request.signal);
        if (!request.signal.aborted) onResult(result);
      } catch (error) {
        failure = messageOf(error);
      }
      running.current -= 1;
      if (request.signal.aborted) return;
      awaited.current = null;
      setProgress({ scope, busy: false, error: failure });
    },
    [abandon, oneAtATime, scope],
  );

  const drop = useCallback((): void => {
    abandon();
    setProgress({ scope, busy: false, error: null });
  }, [abandon, scope]);

  const isUnderWay = useCallback(() => running.current > 0, []);
  return { busy, error, run, drop, isUnderWay };
};
