import { releasableSignal } from "#engine/shared/async.ts";
import { fetchLayer } from "./fetch-layer.ts";
import { trackBody } from "./track-body.ts";

/** Gives each request so long, the reading of its response included; then it aborts with a "TimeoutError". */
export const fetchWithTimeout = (send: typeof fetch = fetch, timeoutMs = 30_000): typeof fetch =>
  fetchLayer((url, init) => {
    const limit = new AbortController();
    const timer = setTimeout(() => limit.abort(new DOMException("Request timeout", "TimeoutError")), timeoutMs);
    return sendUnder(limit.signal, send, url, init, () => clearTimeout(timer));
  });

/** Lets each request also obey the signal that is handed out when it begins. */
export const fetchWithSignal = (send: typeof fetch, signal: () => AbortSignal): typeof fetch =>
  fetchLayer((url, init) => sendUnder(signal(), send, url, init));

/** Follows the caller's signal and another one until the response has been read: an account's signal lives for months. */
const sendUnder = async (
  other: AbortSignal,
  send: typeof fetch,
  url: string,
  init: RequestInit,
  onEnd?: () => void,
): Promise<Response> => {
  const { signal, release } = releasableSignal(init.signal, other);
  const end = (): void => {
    release();
    onEnd?.();
  };
  try {
    signal.throwIfAborted();
    return trackBody(await send(url, { ...init, signal }), end);
  } catch (error) {
    end();
    throw error;
  }
};
