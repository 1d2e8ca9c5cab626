import { trackBody } from "#engine/backend/http/track-body.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";
import type { ChatTurnTrace } from "./chat-trace.ts";

/**
 * The same fetch, with the steps of each request in the turn's trace. With `tagged`, a server on the page's own origin is
 * told which turn and request it answers; any other would have to allow the headers first.
 */
export const tracingFetch =
  (send: typeof fetch, trace: ChatTurnTrace, tagged: boolean): typeof fetch =>
  async (input, init) => {
    const requestId = newId();
    const request = input instanceof Request ? input : null;
    const headers = new Headers(init?.headers ?? request?.headers);
    if (tagged && isOwnOrigin(request?.url ?? String(input))) {
      headers.set("x-mossferry-turn-id", trace.turnId);
      headers.set("x-mossferry-request-id", requestId);
    }
    const requestChars = typeof init?.body === "string" ? init.body.length : 0;
    trace.mark("request_start", { requestId, requestChars });
    const response = await send(input, { ...init, headers }).catch((error) => {
      trace.mark("request_failed", { requestId });
      throw error;
    });
    trace.mark("response_headers", { requestId, status: response.status });
    let begun = false;
    return trackBody(
      response,
      (how) => trace.mark(endEvents[how], { requestId }),
      ({ length }) => {
        if (!begun && length > 0) trace.mark("first_byte", { requestId });
        begun ||= length > 0;
      },
    );
  };

const endEvents = { read: "response_end", cancelled: "response_cancelled", failed: "response_failed" } as const;

const isOwnOrigin = (url: string): boolean => {
  const page = globalThis.location;
  return !page || parseUrl(url, page.href)?.origin === page.origin;
};
