import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { EmulatedHost } from "./emulated-host.ts";
import type { FaultInjector } from "./fault-injector.ts";
import { createNetwork } from "./in-process-network.ts";
import { isForeignCaller } from "./local-callers.ts";
import { createWebSockets } from "./web-sockets.ts";

export interface EmulatedNetwork {
  /** The listener's own address, without a trailing slash. */
  readonly url: string;
  /** Where each emulated origin is really served: "https://gateway.mossferry.test" to "http://localhost:4311/…". */
  readonly routes: Readonly<Record<string, string>>;
  readonly faults: FaultInjector;
  close(): Promise<void>;
}

/**
 * Serves all emulated hosts on one port of the loopback address. The first part of a path names the host that the
 * client meant, so "https://gateway.mossferry.test/a?b" is asked as "<url>/gateway.mossferry.test/a?b".
 */
export const serveNetwork = async (hosts: readonly EmulatedHost[], port = 0): Promise<EmulatedNetwork> => {
  const network = createNetwork(hosts);

  const respond = async (incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> => {
    if (isForeignCaller(incoming.headers)) {
      outgoing.writeHead(403, { "content-type": "text/plain" }).end("Only pages of this machine may ask here");
      return;
    }
    const { hostName, rest } = splitPath(incoming.url ?? "/");
    const target = network.find(hostName);
    if (!target) {
      outgoing.writeHead(404, { "content-type": "text/plain" }).end(`No such host here: ${hostName}`);
      return;
    }
    const gone = new AbortController();
    outgoing.on("close", () => {
      if (!outgoing.writableFinished) gone.abort();
    });
    const body = Buffer.concat(await Array.fromAsync(incoming));
    const response = await network.fetch(target.origin + rest, {
      method: incoming.method ?? "GET",
      headers: headersOf(incoming),
      body: body.length > 0 ? body : null,
      signal: gone.signal,
    });
    await send(response, outgoing, gone.signal);
  };

  const server = createServer((incoming, outgoing) => {
    outgoing.shouldKeepAlive = !network.faults.mayDrop;
    outgoing.on("finish", () => {
      if (network.faults.mayDrop) incoming.socket.end();
    });
    // Either the client has left, or the connection is meant to break.
    respond(incoming, outgoing).catch(() => outgoing.destroy());
  });
  // A busy machine would notice late that a connection had been idle for too long, and close it under the next request.
  server.keepAliveTimeout = 0;
  // On a kept connection a browser repeats a dropped request by itself, and the page never hears of the drop. So while
  // one may come, each request has a connection of its own.
  network.faults.onDropRule = () => server.closeIdleConnections();
  const webSockets = createWebSockets(network.faults);
  server.on("upgrade", (incoming, socket, head) => {
    const { hostName, rest } = splitPath(incoming.url ?? "/");
    const target = isForeignCaller(incoming.headers) ? undefined : network.find(hostName);
    if (!target?.host.openSocket) return socket.destroy();
    const request = new Request(target.origin + rest, { headers: headersOf(incoming) });
    webSockets.open(target.host, request, { incoming, socket, head }).catch((error: unknown) => {
      if (socket.destroyed) return;
      console.error(`The emulated ${target.host.name} failed at the web socket ${request.url}`, error);
      socket.destroy();
    });
    return;
  });

  await listen(server, port);
  const url = `http://localhost:${(server.address() as AddressInfo).port}`;
  return {
    url,
    routes: Object.fromEntries(
      hosts.flatMap(({ origins }) => origins).map((origin) => [origin, `${url}/${new URL(origin).host}`]),
    ),
    faults: network.faults,
    close: async () => {
      webSockets.close();
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
      await network.close();
    },
  };
};

const listen = (server: Server, port: number): Promise<void> =>
  new Promise((done, failed) => {
    server.once("error", failed);
    server.listen(port, "localhost", () => {
      server.off("error", failed);
      done();
    });
  });

const splitPath = (path: string): { readonly hostName: string; readonly rest: string } => {
  const [, hostName = "", rest = ""] = /^\/([^/?]*)(.*)$/s.exec(path) ?? [];
  return { hostName, rest: rest.startsWith("/") ? rest : `/${rest}` };
};

const headersOf = (incoming: IncomingMessage): Headers => {
  const headers = new Headers();
  for (const [name, value] of Object.entries(incoming.headers)) {
    if (value === undefined || name === "host" || name === "connection") continue;
    for (const one of Array.isArray(value) ? value : [value]) headers.append(name, one);
  }
  return headers;
};

const send = async (response: Response, outgoing: ServerResponse, signal: AbortSignal): Promise<void> => {
  outgoing.writeHead(response.status, [...response.headers].flat());
  if (!response.body) return void outgoing.end();
  outgoing.flushHeaders();
  // Each piece has left before the next is asked for: a connection cut after it still delivers it.
  const write = (piece: Uint8Array): Promise<void> =>
    new Promise((done, failed) => void outgoing.write(piece, (error) => (error ? failed(error) : done())));
  await response.body.pipeTo(new WritableStream({ write }), { signal });
  outgoing.end();
};
