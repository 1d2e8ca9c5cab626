import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { resolve } from "node:path";
import { clientVersion } from "#engine/shared/build-settings.ts";
import { ownPaths } from "./bridge/own-paths.ts";
import type { PushMessage } from "./emulated-phone.ts";
import { createPhoneNetwork } from "./native/http/phone-network.ts";
import { createBrowserPages } from "./server/browser-pages.ts";
import { withFirstScript } from "./server/first-script.ts";
import { createNativeHttp } from "./server/native-http.ts";
import { builtPage, developmentPage } from "./server/page-source.ts";
import { createPhoneRegistry } from "./server/phone-registry.ts";
import { phoneScript } from "./server/phone-script.ts";
import { isCrossSite, phoneHostOf } from "./server/request-origin.ts";
import { sendFile } from "./server/send-file.ts";

export interface PhoneOptions {
  /** 0 takes any free port. */
  readonly port?: number;
  /** Where emulated hosts are served: an origin such as "https://gateway.mossferry.test" to an address at localhost. */
  readonly network?: { readonly routes: Readonly<Record<string, string>> };
  /** Everything that phones keep, a folder for each. */
  readonly dataFolder: string;
  /** The app's page as it is being written, or as a build has left it. */
  readonly page: "development" | { readonly folder: string };
}

export interface PhoneServer {
  readonly url: string;
  /** The push service: false when no phone knows this token. */
  push(token: string, message: PushMessage): boolean;
  close(): Promise<void>;
}

/** Serves the app's page to browser windows, each of which it turns into a phone. */
export const startPhone = async (options: PhoneOptions): Promise<PhoneServer> => {
  const { port = 4310, network: { routes } = { routes: {} }, dataFolder, page } = options;
  const server = createServer();
  // As in serve-network.ts: no connection may be closed under a request.
  server.keepAliveTimeout = 0;
  const source = page === "development" ? await developmentPage(server) : builtPage(page.folder);
  const script = await phoneScript({ routes, version: clientVersion });
  // Nothing is awaited from here on: a request that nobody handles would wait for ever.
  const url = await listen(server, port);
  const network = createPhoneNetwork(routes);
  const phones = createPhoneRegistry({ server, folder: resolve(dataFolder), network, pageOrigin: url });
  const sendNativeHttp = createNativeHttp(network, url);
  const browser = createBrowserPages(network, Object.keys(routes), url);

  const respond = async (incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> => {
    const host = phoneHostOf(incoming.headers);
    const { pathname, searchParams } = new URL(incoming.url ?? "/", url);
    const isApp = host?.name === "page" || host?.name === "native-http";
    if (isApp && pathname === ownPaths.nativeHttp) return await sendNativeHttp(incoming, outgoing);
    if (!host || host.name === "native-http" || isCrossSite(incoming)) {
      return void outgoing.writeHead(403, { "content-type": "text/plain" }).end(`This phone is at ${url}`);
    }
    if (host.name === "browser") return await browser.show(host.shown, incoming, outgoing);
    if (host.name === "files") return await sendFile(phones.fileAt(pathname), outgoing, withoutScripts);
    switch (pathname) {
      case "/":
      case "/index.html":
        return sendPage(outgoing, await source.document(incoming.url ?? "/"));
      case ownPaths.native:
        return await phones.carryLongText(incoming, outgoing);
      case ownPaths.elsewhere:
        return sendPage(outgoing, emptyPage);
      case ownPaths.script:
        return sendText(outgoing, "text/javascript", script);
      case ownPaths.link:
        return browser.follow(searchParams.get("to") ?? "", outgoing);
      case "/favicon.ico":
        // Browsers ask for one by themselves, and report its absence as an error of the page.
        return void outgoing.writeHead(204).end();
      default:
        return source.send(incoming, outgoing);
    }
  };
  server.on("request", (incoming, outgoing) => {
    respond(incoming, outgoing).catch((error: unknown) => {
      // Who has left waits for nothing: browsers ask for icons by themselves, and a tab may close first.
      if (outgoing.destroyed) return;
      console.error("The emulated phone failed at", incoming.method, incoming.url, error);
      if (outgoing.headersSent) outgoing.destroy();
      else outgoing.writeHead(500).end();
    });
  });

  return {
    url,
    push: phones.push,
    close: async () => {
      phones.close();
      await source.close();
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
    },
  };
};

const listen = async (server: Server, port: number): Promise<string> => {
  server.listen(port, "localhost");
  await once(server, "listening");
  return `http://localhost:${(server.address() as AddressInfo).port}`;
};

const withoutScripts = { "content-security-policy": "script-src 'none'" };

const emptyPage = `<!doctype html><head><title>Mossferry</title><meta name="color-scheme" content="light dark">
<meta name="viewport" content="width=device-width, initial-scale=1.0, viewport-fit=cover"></head>`;

const sendPage = (outgoing: ServerResponse, html: string): void =>
  sendText(outgoing, "text/html", withFirstScript(html, `<script src="${ownPaths.script}"></script>`));

const sendText = (outgoing: ServerResponse, type: string, text: string): void => {
  outgoing.writeHead(200, { "content-type": `${type}; charset=utf-8`, "cache-control": "no-store" }).end(text);
};
