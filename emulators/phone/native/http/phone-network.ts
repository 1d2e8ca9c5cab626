import { type IncomingMessage, request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";
import { isIP } from "node:net";
import { guardedLookup, isAllowedAddress, reachOf, unreachable } from "./private-addresses.ts";

export interface PhoneRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: Uint8Array | null;
  readonly followsRedirects?: boolean;
  readonly signal?: AbortSignal;
}

export interface PhoneResponse {
  readonly status: number;
  /** The address of the response, as the phone knows it. */
  readonly url: string;
  /** Names as the server wrote them; several values of one name are joined. */
  readonly headers: Readonly<Record<string, string>>;
  readonly body: IncomingMessage;
}

/** Requests as a phone's own HTTP sends them: past the web view and its cross-origin rules. */
export type PhoneNetwork = (request: PhoneRequest) => Promise<PhoneResponse>;

const mostRedirects = 20;

/** Emulated hosts are asked at the address their origin is led to, every other host in the real network. */
export const createPhoneNetwork =
  (routes: Readonly<Record<string, string>>): PhoneNetwork =>
  async (first) => {
    let sent = first;
    for (let redirects = 0; ; redirects += 1) {
      const url = new URL(sent.url);
      const response = await send(url, routes[url.origin], sent);
      const status = response.statusCode ?? 0;
      const next = first.followsRedirects === false ? null : redirectTarget(url, response);
      if (!next) return { status, url: url.href, headers: joinedHeaders(response), body: response };
      response.destroy();
      if (redirects >= mostRedirects) throw new Error(`Too many follow-up requests: ${redirects + 1}`);
      sent = redirected(sent, status, url, next);
    }
  };

const send = (url: URL, route: string | undefined, sent: PhoneRequest): Promise<IncomingMessage> => {
  const target = route ? new URL(route + url.pathname + url.search) : url;
  const reach = reachOf(sent.method, url, Object.keys(sent.headers));
  const address = target.hostname.replace(/^\[|\]$/g, "");
  return new Promise((done, failed) => {
    // The guard of names never sees an address.
    if (!route && isIP(address) && !isAllowedAddress(address, reach)) throw unreachable(url.hostname, address);
    (target.protocol === "https:" ? requestHttps : requestHttp)(target, {
      method: sent.method,
      // Node.js tells no length by itself when the method seldom has a body, and the server then reads none.
      headers: { ...phoneHeaders, ...sent.headers, ...(sent.body && { "content-length": `${sent.body.length}` }) },
      // Each request looks its host up anew: no connection kept open leads past the guard.
      agent: false,
      ...(route ? {} : { lookup: guardedLookup(reach) }),
      ...(sent.signal && { signal: sent.signal }),
    })
      .on("response", done)
      .on("error", failed)
      .end(sent.body ?? undefined);
  });
};

/** Some servers refuse a visitor without a name, and some compress unless told not to. */
const phoneHeaders = { "user-agent": "Mossferry", "accept-encoding": "identity" };

/** Null when the response is to be taken as it is. Android never follows from one scheme to the other. */
const redirectTarget = (url: URL, { statusCode = 0, headers }: IncomingMessage): URL | null => {
  if (![301, 302, 303, 307, 308].includes(statusCode) || !headers.location) return null;
  const next = new URL(headers.location, url);
  return next.protocol === url.protocol ? next : null;
};

const redirected = (sent: PhoneRequest, status: number, from: URL, to: URL): PhoneRequest => {
  const keepsBody = status === 307 || status === 308;
  const leftOut = [...(keepsBody ? [] : bodyHeaders), ...(from.host === to.host ? [] : ["authorization", "cookie"])];
  return {
    ...sent,
    url: to.href,
    method: keepsBody || sent.method === "HEAD" ? sent.method : "GET",
    body: keepsBody ? (sent.body ?? null) : null,
    headers: Object.fromEntries(Object.entries(sent.headers).filter(([name]) => !leftOut.includes(name.toLowerCase()))),
  };
};

const bodyHeaders = ["content-type", "content-length", "transfer-encoding"];

const joinedHeaders = ({ rawHeaders }: IncomingMessage): Readonly<Record<string, string>> => {
  const headers: Record<string, string> = {};
  for (let index = 0; index < rawHeaders.length; index += 2) {
    const name = rawHeaders[index] ?? "";
    const value = rawHeaders[index + 1] ?? "";
    headers[name] = headers[name] === undefined ? value : `${headers[name]}, ${value}`;
  }
  return headers;
};
