import type { IncomingMessage, ServerResponse } from "node:http";
import { buffer, text } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { createPhoneNetwork } from "../native/http/phone-network.ts";
import { withFirstScript } from "./first-script.ts";

/** Shows a page of an emulated host in the phone's browser. */
export type BrowserPages = (host: string, incoming: IncomingMessage, outgoing: ServerResponse) => Promise<void>;

/** The app's links; a phone's system leads them to the app. */
export const appScheme = "mossferry:";

export const createBrowserPages = (routes: Readonly<Record<string, string>>, pageOrigin: string): BrowserPages => {
  const network = createPhoneNetwork(routes, "android");
  const origins = Object.keys(routes);
  const { port } = new URL(pageOrigin);

  /** Where this browser finds what an emulated host points to. */
  const shownAddress = (address: string): string => {
    const url = new URL(address);
    if (url.protocol === appScheme) return `${pageOrigin}/_phone/link?to=${encodeURIComponent(address)}`;
    if (!origins.includes(url.origin)) return address;
    return `http://${url.hostname}.browser.localhost:${port}${url.pathname}${url.search}${url.hash}`;
  };

  return async (host, incoming, outgoing) => {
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
    outgoing.writeHead(status, shown).end(withFirstScript(await text(body), linkScript(origins, pageOrigin)));
  };
};

/** Hosts see an ordinary visitor, who has typed their address. */
const sentHeaders = ({ headers }: IncomingMessage): Record<string, string> =>
  Object.fromEntries(
    Object.entries(headers)
      .filter(([name]) => !/^(?:host|connection|origin|referer|accept-encoding|sec-.*)$/.test(name))
      .map(([name, value]) => [name, String(value)]),
  );

/** Leads links and scripted moves as the server leads redirects. */
const linkScript = (origins: readonly string[], pageOrigin: string): string => `<script>
  window.navigation?.addEventListener("navigate", (event) => {
    const url = new URL(event.destination.url);
    const isLink = url.protocol === ${JSON.stringify(appScheme)};
    if (!isLink && !${JSON.stringify(origins)}.includes(url.origin)) return;
    event.preventDefault();
    location.href = isLink
      ? ${JSON.stringify(pageOrigin)} + "/_phone/link?to=" + encodeURIComponent(url.href)
      : "http://" + url.hostname + ".browser.localhost:" + location.port + url.pathname + url.search;
  });
</script>`;

/** Hands a link to the window that opened the browser, or starts the app with it. */
export const linkPage = `<!doctype html>
<title>Mossferry</title>
<script>
  const link = new URLSearchParams(location.search).get("to") ?? "";
  try {
    opener.emulatedPhone.openLink(link);
    close();
  } catch {
    location.replace("/?link=" + encodeURIComponent(link));
  }
</script>`;
