/*
 * Rewrites addresses on their way between the page and the browser's network functions.
 * `toNetwork` turns what the app asks for into what is really requested, and `toApp` turns
 * addresses back when the page reads them. Both are patched into browser globals and prototypes,
 * so installation has to come before the app's first request or that request goes out unchanged.
 * One `online` flag, read at each request, decides whether addresses lead nowhere and also feeds
 * `navigator.onLine`.
 */
import { ownPaths } from "../bridge/own-paths.ts";
import { createNetworkAddresses } from "./network-addresses.ts";

export interface WebViewNetwork {
  isOnline(): boolean;
  setOnline(online: boolean): void;
}

/** Browsers refuse this port at once, as a phone without a network does with every address. */
const nowhere = "http://localhost:1/";

/**
 * Leads what the web view itself requests to the emulated hosts, and shows the page the addresses that it asked for.
 * Everything else goes out as from any browser.
 */
export const installWebViewNetwork = (routes: Readonly<Record<string, string>>): WebViewNetwork => {
  // Safari finds no names below "localhost".
  const spreads = !/^((?!Chrome|Firefox).)*Safari/.test(navigator.userAgent);
  const addresses = createNetworkAddresses(routes, location.origin, spreads);
  let online = true;
  // While offline, the page's own files still load and other http and ws addresses become
  // `nowhere`; schemes such as `data:` pass unchanged. The `nativeHttp` path is excepted from the
  // own files, so it is cut off as well.
  const toNetwork = (address: string): string => {
    const there = addresses.toNetwork(address);
    if (online || !URL.canParse(there, location.href)) return there;
    const { origin, protocol, pathname } = new URL(there, location.href);
    const isOwnFile = origin === location.origin && pathname !== ownPaths.nativeHttp;
    return isOwnFile || !/^(?:http|ws)/.test(protocol) ? there : nowhere;
  };

  patchFetch(toNetwork);
  patchRequestClass(toNetwork);
  patchWebSocket(toNetwork);
  patchImages(toNetwork, addresses.toApp);
  showAs(addresses.toApp, Response.prototype, "url");
  showAs(addresses.toApp, XMLHttpRequest.prototype, "responseURL");
  showAs(addresses.toApp, WebSocket.prototype, "url");

  // Fetched before the property is replaced, since the new getter calls it. The answer is true
  // only while both the emulated and the real network are up.
  const browserOnline = getterOf(Navigator.prototype, "onLine");
  Object.defineProperty(Navigator.prototype, "onLine", {
    configurable: true,
    get: () => online && Boolean(browserOnline.call(navigator)),
  });
  return {
    isOnline: () => online,
    setOnline: (next) => {
      // Repeating the current state raises no event.
      if (next === online) return;
      online = next;
      window.dispatchEvent(new Event(next ? "online" : "offline"));
    },
  };
};

type Lead = (address: string) => string;

const patchFetch = (toNetwork: Lead): void => {
  // Holds the browser's own function; calling `window.fetch` from the replacement would recurse.
  const ownFetch = window.fetch.bind(window);
  window.fetch = async (input, init) => {
    const asked = input instanceof Request ? input.url : String(input);
    const address = toNetwork(asked);
    // An address that needs no change goes on with the caller's own arguments, so its body is not
    // read into memory.
    if (address === asked) return await ownFetch(input, init);
    const request = new Request(input, init);
    // Over a connection without encryption a browser sends no body as a stream.
    const body = request.body ? await request.arrayBuffer() : null;
    const { method, headers, mode, credentials, cache, redirect, referrerPolicy, signal } = request;
    // The names among which requests are spread are other origins to the browser.
    const target = mode === "same-origin" ? address.replace(/\/\/via\d+\./, "//") : address;
    return await ownFetch(target, {
      method,
      headers,
      body,
      mode,
      credentials,
      cache,
      redirect,
      referrerPolicy,
      signal,
    });
  };
};

const patchRequestClass = (toNetwork: Lead): void => {
  const { open } = XMLHttpRequest.prototype;
  XMLHttpRequest.prototype.open = function (
    this: XMLHttpRequest,
    method: string,
    url: string | URL,
    ...rest: [boolean?, string?, string?]
  ) {
    // An explicitly passed undefined would make the request synchronous, so a call with only
    // method and address needs the default of true.
    const [async = true, user, password] = rest;
    return open.call(this, method, toNetwork(String(url)), async, user, password);
  };
};

const patchWebSocket = (toNetwork: Lead): void => {
  // A proxy keeps `instanceof` and constants such as `WebSocket.OPEN` working, and handing on
  // `created` lets subclasses be constructed.
  window.WebSocket = new Proxy(WebSocket, {
    construct: (target, [url, protocols], created) =>
      Reflect.construct(target, protocols ? [toNetwork(String(url)), protocols] : [toNetwork(String(url))], created),
  });
};

const patchImages = (toNetwork: Lead, toApp: Lead): void => {
  // The overrides sit on the image prototype and hide Element's methods for images alone; other
  // elements keep the plain ones.
  const image = HTMLImageElement.prototype;
  const { setAttribute, getAttribute } = Element.prototype;
  image.setAttribute = function (name, value) {
    setAttribute.call(this, name, name.toLowerCase() === "src" ? toNetwork(String(value)) : value);
  };
  image.getAttribute = function (name) {
    const value = getAttribute.call(this, name);
    return value !== null && name.toLowerCase() === "src" ? toApp(value) : value;
  };
  const source = getterOf(image, "src");
  Object.defineProperty(image, "src", {
    configurable: true,
    get(this: HTMLImageElement) {
      return toApp(String(source.call(this)));
    },
    set(this: HTMLImageElement, value: string) {
      // Goes through the patched `setAttribute`, which leads the address, so it must not be led
      // here too.
      this.setAttribute("src", value);
    },
  });
};

/**
 * Changes only what a read returns; the object itself keeps the network's address.
 */
const showAs = (toApp: Lead, prototype: object, property: string): void => {
  const read = getterOf(prototype, property);
  Object.defineProperty(prototype, property, {
    configurable: true,
    get(this: unknown) {
      return toApp(String(read.call(this)));
    },
  });
};

/**
 * Looks at the object's own properties, so the prototype passed in must be the one that declares
 * the getter. A missing one fails during installation, not at some later read.
 */
const getterOf = (prototype: object, property: string): (() => unknown) => {
  const getter = Object.getOwnPropertyDescriptor(prototype, property)?.get;
  if (!getter) throw new Error(`This browser has no ${property}`);
  return getter;
};
