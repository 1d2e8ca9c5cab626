import { followSignals } from "#engine/shared/async.ts";
import { fetchLayer } from "./fetch-layer.ts";
import { watchBody } from "./watch-body.ts";

/** Gives each request so long, the reading of its answer included; then it aborts with a "TimeoutError". */
export const fetchWithTimeout = (send: typeof fetch = fetch, timeoutMs = 30_000): typeof fetch =>
  fetchLayer((url, init) => {
    const limit = new AbortController();
    const timer = setTimeout(() => limit.abort(new DOMException("Request timeout", "TimeoutError")), timeoutMs);
    return sendUnder(limit.signal, send, url, init, () => clearTimeout(timer));
  });

/** Lets each request also obey the signal that is handed out when it begins. */
export const fetchWithSignal = (send: typeof fetch, signal: () => AbortSignal): typeof fetch =>
  fetchLayer((url, init) => sendUnder(signal(), send, url, init));

/** Follows the caller's signal and another one until the answer has been read: an account's signal lives for months. */
const sendUnder = async (
  other: AbortSignal,
  send: typeof fetch,
  url: string,
  init: RequestInit,
  onEnd?: () => void,
): Promise<Response> => {
  const { signal, release } = followSignals(init.signal, other);
  const end = (): void => {
    release();
    onEnd?.();
  };
  try {
    signal.throwIfAborted();
    return watchBody(await send(url, { ...init, signal }), end);
  } catch (error) {
    end();
    throw error;
  }
};
