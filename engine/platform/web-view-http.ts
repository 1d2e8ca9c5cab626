import { ownUserAgent } from "#engine/shared/build-settings.ts";
import type { WebViewHttp } from "./platform.ts";

/** The fetch that streams: the web view's own where the bridge has replaced the page's, else the page's. */
export const webViewFetch = (http: WebViewHttp): typeof fetch =>
  http.webViewFetch ?? ((input, init) => globalThis.fetch(input, init));

/**
 * The page's fetch, on a phone under the app's own name: some services turn away what looks like a browser, or serve it
 * less. In a plain browser they would first have to permit that header.
 */
export const introducedFetch =
  (http: WebViewHttp): typeof fetch =>
  (input, init) => {
    if (!http.webViewFetch) return globalThis.fetch(input, init);
    const headers = new Headers(init?.headers);
    headers.set("user-agent", ownUserAgent);
    return globalThis.fetch(input, { ...init, headers });
  };

/** The request class that reports progress, found in the same way; null outside a browser. */
export const webViewXmlHttpRequest = (http: WebViewHttp): typeof XMLHttpRequest | null =>
  http.webViewXhr ?? globalThis.XMLHttpRequest ?? null;

/** What the bridge keeps of the web view's own HTTP. */
export interface KeptHttp {
  readonly CapacitorWebFetch?: typeof fetch;
  readonly CapacitorWebXMLHttpRequest?: Pick<XMLHttpRequest, (typeof patchedMethods)[number]> & {
    readonly fullObject: typeof XMLHttpRequest;
  };
}

export const keptWebViewHttp = (page: KeptHttp): WebViewHttp => {
  const { CapacitorWebFetch: ownFetch, CapacitorWebXMLHttpRequest: ownRequest } = page;
  return {
    // Called as a method of any other object, the browser refuses it.
    webViewFetch: ownFetch ? (input, init) => ownFetch.call(globalThis, input, init) : null,
    webViewXhr: ownRequest ? unpatchedRequestClass(ownRequest) : null,
    interceptedTarget,
  };
};

const patchedMethods = [
  "abort",
  "getAllResponseHeaders",
  "getResponseHeader",
  "open",
  "send",
  "setRequestHeader",
] as const;

/**
 * The bridge's own request class rewrites these methods on the prototype it shares with the class kept aside, as soon as
 * one is made. A class of our own above that prototype keeps the originals in reach.
 */
const unpatchedRequestClass = (own: NonNullable<KeptHttp["CapacitorWebXMLHttpRequest"]>): typeof XMLHttpRequest => {
  const WebViewRequest = class extends own.fullObject {};
  for (const method of patchedMethods) {
    Object.defineProperty(WebViewRequest.prototype, method, { value: own[method], configurable: true, writable: true });
  }
  return WebViewRequest;
};

const interceptionPath = "/_capacitor_http_interceptor_";

/**
 * The bridge carries a GET to the native side under an address on the page's own host, and the response names that one.
 * The scheme is the app's own on iOS.
 */
export const interceptedTarget = (url: URL): string | null =>
  url.hostname === "localhost" && url.pathname === interceptionPath ? (url.searchParams.get("u") ?? "") : null;
