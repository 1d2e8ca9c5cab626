import type { IncomingMessage, ServerResponse } from "node:http";
import { buffer, text } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { ownPaths } from "../bridge/own-paths.ts";
import type { PhoneNetwork } from "../native/http/phone-network.ts";
import { withFirstScript } from "./first-script.ts";

/** The pages of emulated hosts in the phone's browser, each host at a name of its own on this machine. */
export interface BrowserPages {
  show(host: string, incoming: IncomingMessage, outgoing: ServerResponse): Promise<void>;
  /** Leads an address that only a phone understands to where this browser finds it. */
  follow(address: string, outgoing: ServerResponse): void;
}

/** The app's links; a phone's system leads them to the app. */
const appScheme = "mossferry:";

export const createBrowserPages = (
  network: PhoneNetwork,
  origins: readonly string[],
  pageOrigin: string,
): BrowserPages => {
  const starts = [appScheme, ...origins.map((origin) => `${origin}/`)];
  const followed = `${pageOrigin}${ownPaths.link}?to=`;
  const shownAddress = (address: string): string =>
    starts.some((start) => address.startsWith(start)) ? followed + encodeURIComponent(address) : address;
  const linkScript = `<script>
  window.navigation?.addEventListener("navigate", (event) => {
    const { url } = event.destination;
    if (!${JSON.stringify(starts)}.some((start) => url.startsWith(start))) return;
    event.preventDefault();
    location.href = ${JSON.stringify(followed)} + encodeURIComponent(url);
  });
</script>`;

  return {
    show: async (host, incoming, outgoing) => {
      const origin = origins.find((known) => new URL(known).hostname === host);
      if (!origin) return void outgoing.writeHead(404, { "content-type": "text/plain" }).end("No such host here");
      const { status, url, headers, body } = await network({
        url: origin + (incoming.url ?? "/"),
        method: incoming.method ?? "GET",
        headers: sentHeaders(incoming),
        body: await buffer(incoming),
        followsRedirects: false,
      });
      const shown = Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
      delete shown["transfer-encoding"];
      if (shown.location) shown.location = shownAddress(new URL(shown.location, url).href);
      if (!shown["content-type"]?.startsWith("text/html")) {
        return await pipeline(body, outgoing.writeHead(status, shown));
      }
      delete shown["content-length"];
      outgoing.writeHead(status, shown).end(withFirstScript(await text(body), linkScript));
    },
    follow: (address, outgoing) => {
      if (address.startsWith(appScheme)) {
        return void outgoing.writeHead(200, { "content-type": "text/html; charset=utf-8" }).end(openAppPage);
      }
      if (!starts.some((start) => address.startsWith(start))) return void outgoing.writeHead(404).end();
      const { hostname, pathname, search, hash } = new URL(address);
      const { port } = new URL(pageOrigin);
      const location = `http://${hostname}.browser.localhost:${port}${pathname}${search}${hash}`;
      outgoing.writeHead(302, { location }).end();
    },
  };
};

/** Hosts see an ordinary visitor, who has typed their address. */
const sentHeaders = ({ headers }: IncomingMessage): Record<string, string> =>
  Object.fromEntries(
    Object.entries(headers)
      .filter(([name]) => !/^(?:host|connection|origin|referer|accept-encoding|sec-.*)$/.test(name))
      .map(([name, value]) => [name, String(value)]),
  );

/**
 * Hands the app's link to the window that opened the browser, or starts the app with it. On an iPhone the browser then
 * lies over the app until the app closes it.
 */
const openAppPage = `<!doctype html>
<title>Mossferry</title>
<script>
  const link = new URLSearchParams(location.search).get("to");
  try {
    opener.emulatedPhone.openLink(link);
    if (opener.emulatedPhone.platform !== "ios") close();
  } catch {
    location.replace("/?link=" + encodeURIComponent(link));
  }
</script>`;
