import type { WebViewHttp } from "#engine/platform/platform.ts";
import { webViewFetch } from "#engine/platform/web-view-http.ts";
import { untilAborted } from "#engine/shared/async.ts";

/**
 * The fetch of all model calls. On a phone the page's fetch hands an answer over in one piece and knows no abort, but
 * asks no vendor for permission; so only what streams goes through the web view's own.
 */
export const streamAwareFetch =
  (http: WebViewHttp): typeof fetch =>
  async (input, init) => {
    const request = input instanceof Request ? input : null;
    const signal = init?.signal ?? request?.signal;
    signal?.throwIfAborted();
    const headers = new Headers(init?.headers ?? request?.headers);
    // The client library names itself here, and a vendor's permission for web pages need not cover that header.
    headers.delete("user-agent");
    const send = isStreamed(request?.url ?? String(input), init) ? webViewFetch(http) : globalThis.fetch;
    return untilAborted(send(input, { ...init, headers }), signal);
  };

const isStreamed = (url: string, init: RequestInit | undefined): boolean =>
  (typeof init?.body === "string" && /"stream"\s*:\s*true/.test(init.body)) ||
  /:streamGenerateContent(?:\?|$)/.test(url) ||
  new Headers(init?.headers).get("accept") === "text/event-stream";
