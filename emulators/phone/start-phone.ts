import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { resolve } from "node:path";
import { clientVersion } from "#engine/shared/build-settings.ts";
import type { PushMessage } from "./emulated-phone.ts";
import { interceptionPath } from "./screen/network-addresses.ts";
import { createBrowserPages, linkPage } from "./server/browser-pages.ts";
import { withFirstScript } from "./server/first-script.ts";
import { createNativeDoor } from "./server/native-door.ts";
import { doorOf, isUsedElsewhere } from "./server/own-page.ts";
import { builtPage, developmentPage } from "./server/page-source.ts";
import { phoneScript } from "./server/phone-script.ts";
import { createPhoneShelf } from "./server/phone-shelf.ts";
import { sendFile } from "./server/send-file.ts";

export interface PhoneOptions {
  /** 0 takes any free port. */
  readonly port?: number;
  /** Where emulated hosts are answered: an origin such as "https://gateway.mossferry.test" to an address at localhost. */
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
export const startPhone = async ({ port = 4310, network, dataFolder, page }: PhoneOptions): Promise<PhoneServer> => {
  const server = createServer();
  await new Promise<void>((done, failed) => {
    server.once("error", failed);
    server.listen(port, "localhost", done);
  });
  const url = `http://localhost:${(server.address() as AddressInfo).port}`;
  const routes = network?.routes ?? {};
  const phones = createPhoneShelf({ server, folder: resolve(dataFolder), routes, pageOrigin: url });
  const source = page === "development" ? await developmentPage(server) : builtPage(page.folder);
  const script = await phoneScript({ routes, version: clientVersion });
  const answerNative = createNativeDoor(routes, url);
  const showBrowserPage = createBrowserPages(routes, url);

  const answer = async (incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> => {
    const door = doorOf(incoming.headers);
    const { pathname } = new URL(incoming.url ?? "/", url);
    const isOwnDoor = door?.name === "page" || door?.name === "native-http";
    if (isOwnDoor && pathname === interceptionPath) return await answerNative(incoming, outgoing);
    if (!door || door.name === "native-http" || isUsedElsewhere(incoming.headers)) {
      return void outgoing.writeHead(403, { "content-type": "text/plain" }).end(`This phone is at ${url}`);
    }
    if (door.name === "browser") return await showBrowserPage(door.host, incoming, outgoing);
    if (door.name === "files") return await sendFile(phones.fileAt(pathname), outgoing, withoutScripts);
    // Browsers ask for one by themselves, and report its absence as an error of the page.
    if (pathname === "/favicon.ico") return void outgoing.writeHead(204).end();
    if (pathname === "/_phone/phone.js") return sendText(outgoing, "text/javascript", script);
    if (pathname === "/_phone/link") return sendText(outgoing, "text/html", linkPage);
    if (pathname !== "/" && pathname !== "/index.html") return source.send(incoming, outgoing);
    const html = await source.document(incoming.url ?? "/");
    sendText(outgoing, "text/html", withFirstScript(html, '<script src="/_phone/phone.js"></script>'));
  };
  server.on("request", (incoming, outgoing) => {
    answer(incoming, outgoing).catch((error: unknown) => {
      console.error("The emulated phone could not answer", incoming.method, incoming.url, error);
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

const withoutScripts = { "content-security-policy": "script-src 'none'" };

const sendText = (outgoing: ServerResponse, type: string, text: string): void => {
  outgoing.writeHead(200, { "content-type": `${type}; charset=utf-8`, "cache-control": "no-store" }).end(text);
};
