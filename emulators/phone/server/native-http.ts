import type { IncomingMessage, ServerResponse } from "node:http";
import { buffer } from "node:stream/consumers";
import type { PhoneNetwork } from "../native/http/phone-network.ts";
import { comesFromPage } from "./request-origin.ts";

/**
 * Sends a GET of the app's page that the bridge script has turned into a request for the phone itself, with the real
 * target in the parameter "u". A failure breaks the connection: the page then sees a network error and no response.
 */
export const createNativeHttp =
  (network: PhoneNetwork, pageOrigin: string) =>
  async (incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> => {
    const isNavigation = incoming.headers["sec-fetch-mode"] === "navigate";
    if (isNavigation || !comesFromPage(incoming.headers, pageOrigin)) return void outgoing.writeHead(403).end();
    if (incoming.headers["access-control-request-method"]) {
      return void outgoing.writeHead(204, corsHeaders(incoming, pageOrigin)).end();
    }
    // On a kept connection the browser would repeat a failed request by itself.
    outgoing.shouldKeepAlive = false;
    const gone = new AbortController();
    outgoing.on("close", () => gone.abort());
    try {
      const { status, headers, body } = await network({
        url: new URL(incoming.url ?? "", pageOrigin).searchParams.get("u") ?? "",
        method: incoming.method ?? "GET",
        headers: appHeaders(incoming),
        signal: gone.signal,
      });
      const bytes = await buffer(body);
      // No phone hands over a redirect that it would not follow itself.
      if (status >= 300 && status < 400) return void outgoing.destroy();
      const shown = Object.entries(headers).filter(([name]) => !connectionHeaders.test(name));
      outgoing.writeHead(status, {
        ...Object.fromEntries(shown),
        ...corsHeaders(incoming, pageOrigin),
        "access-control-expose-headers": shown.map(([name]) => name).join(", "),
        // The browser keeps nothing that a phone would ask for again.
        "cache-control": "no-store",
        // Nothing should show this as a page. If anything does, it runs no script at the app's own address.
        "content-security-policy": "sandbox; frame-ancestors 'none'",
      });
      outgoing.end(bytes);
    } catch {
      outgoing.destroy();
    }
  };

/** The page asks at a further name of its own phone, which the browser takes for another origin. */
const corsHeaders = ({ headers }: IncomingMessage, pageOrigin: string): Record<string, string> => ({
  "access-control-allow-origin": pageOrigin,
  "access-control-allow-credentials": "true",
  "access-control-allow-methods": "GET, HEAD, OPTIONS, TRACE",
  "access-control-allow-headers": String(headers["access-control-request-headers"] ?? ""),
});

/**
 * What the app itself has set, and in which mode the page asked: no phone was seen to keep that back, and some servers
 * refuse by it. The rest speaks of the web view and its page, which the target never sees.
 */
const appHeaders = ({ headers }: IncomingMessage): Record<string, string> => {
  const { "x-cap-user-agent": userAgent, ...sent } = headers;
  return Object.fromEntries(
    Object.entries({ ...sent, ...(userAgent && { "user-agent": userAgent }) })
      .filter(([name]) => !webViewHeaders.test(name))
      .map(([name, value]) => [name, String(value)]),
  );
};

const webViewHeaders =
  /^(?:host|connection|origin|referer|cookie|accept-encoding|upgrade-insecure-requests|priority|dnt|sec-(?!fetch-mode$).*|access-control-.*)$/;

/** Those of the connection itself, and those with which a server speaks to other origins' pages. */
const connectionHeaders =
  /^(?:connection|keep-alive|transfer-encoding|set-cookie|cache-control|content-security-policy|access-control-.*)$/i;
