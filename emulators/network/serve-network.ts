import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { WebSocketServer } from "ws";
import { controlRequest } from "./control-requests.ts";
import type { EmulatedHost } from "./emulated-host.ts";
import { FaultBook } from "./fault-book.ts";
import type { FaultRule } from "./faults.ts";

export interface EmulatedNetwork {
  /** The listener's own address, without a trailing slash. */
  readonly url: string;
  /** Where each emulated origin is really answered: "https://gateway.mossferry.test" to "http://localhost:4311/…". */
  readonly routes: Readonly<Record<string, string>>;
  readonly faults: FaultBook;
  close(): Promise<void>;
}

/**
 * Serves all emulated hosts on one port of the loopback address. The first part of a path names the host that the
 * client meant, so "https://gateway.mossferry.test/a?b" is asked as "<url>/gateway.mossferry.test/a?b".
 */
export const serveNetwork = async (hosts: readonly EmulatedHost[], port = 0): Promise<EmulatedNetwork> => {
  const faults = new FaultBook();
  const byHostName = new Map(
    hosts.flatMap((host) => host.origins.map((origin) => [new URL(origin).host, { host, origin }] as const)),
  );

  const server = createServer((incoming, outgoing) => {
    void answer(incoming, outgoing).catch((error: unknown) => {
      console.error("The emulated network could not answer", incoming.method, incoming.url, error);
      if (outgoing.headersSent) outgoing.destroy();
      else outgoing.writeHead(500).end();
    });
  });

  const answer = async (incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> => {
    if (!isLocalHostHeader(incoming.headers.host)) {
      outgoing.writeHead(421).end();
      return;
    }
    const { hostName, rest } = splitPath(incoming.url ?? "/");
    if (hostName === "_network") return controlRequest(faults, rest, incoming, outgoing);
    const target = byHostName.get(hostName);
    if (!target) {
      outgoing.writeHead(404, { "content-type": "text/plain" }).end(`No such host here: ${hostName}`);
      return;
    }
    const gone = new AbortController();
    outgoing.on("close", () => gone.abort());
    const request = await toRequest(incoming, target.origin + rest, gone.signal);
    const record = faults.record(target.host.name, request.meta);
    const fault = faults.take(target.host.name, request.meta);
    if (fault?.delayMs) await wait(fault.delayMs, undefined, { signal: gone.signal }).catch(() => undefined);
    if (gone.signal.aborted) return;
    if (fault?.drop === "before") {
      outgoing.destroy();
      return;
    }
    const response = fault?.answer
      ? faultAnswer(fault.answer, request.request)
      : await target.host.handle(request.request);
    if (fault?.drop === "after") {
      outgoing.destroy();
      return;
    }
    record(response.status);
    await send(response, outgoing, fault);
  };

  const sockets = new WebSocketServer({ noServer: true });
  server.on("upgrade", (incoming, socket, head) => {
    const { hostName, rest } = splitPath(incoming.url ?? "/");
    const target = byHostName.get(hostName);
    if (!target?.host.openSocket || !isLocalHostHeader(incoming.headers.host)) {
      socket.destroy();
      return;
    }
    const request = new Request(target.origin + rest, { headers: headersOf(incoming) });
    const meta = { method: "GET", url: request.url, headers: Object.fromEntries(request.headers), body: "" };
    faults.record(target.host.name, meta)(101);
    const fault = faults.take(target.host.name, meta);
    if (fault?.drop || fault?.answer) {
      socket.destroy();
      return;
    }
    sockets.handleUpgrade(incoming, socket, head, (peer) => {
      target.host.openSocket?.(
        {
          send: (message) => peer.send(message),
          close: (code, reason) => peer.close(code, reason),
          onMessage: (listener) => peer.on("message", (data) => listener(String(data))),
          onClose: (listener) => peer.on("close", listener),
        },
        request,
      );
    });
  });

  await listen(server, port);
  const url = `http://localhost:${(server.address() as AddressInfo).port}`;
  return {
    url,
    routes: Object.fromEntries([...byHostName].map(([name, { origin }]) => [origin, `${url}/${name}`])),
    faults,
    close: async () => {
      for (const peer of sockets.clients) peer.terminate();
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
      for (const host of hosts) await host.close?.();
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

/** A foreign page could point its own host name at this machine; the name it then sends is not ours. */
export const isLocalHostHeader = (host: string | undefined): boolean =>
  /^(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?$/.test(host ?? "");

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

const toRequest = async (incoming: IncomingMessage, url: string, signal: AbortSignal) => {
  const method = incoming.method ?? "GET";
  const body = method === "GET" || method === "HEAD" ? undefined : Buffer.concat(await Array.fromAsync(incoming));
  const request = new Request(url, {
    method,
    headers: headersOf(incoming),
    body: body?.length ? body : undefined,
    signal,
  });
  const meta = {
    method,
    url,
    headers: Object.fromEntries(request.headers),
    body: body?.subarray(0, 65_536).toString("utf8") ?? "",
  };
  return { request, meta };
};

const faultAnswer = (answer: NonNullable<FaultRule["answer"]>, request: Request): Response => {
  const text = typeof answer.body === "string" ? answer.body : JSON.stringify(answer.body ?? null);
  return new Response([204, 205, 304].includes(answer.status) ? null : text, {
    status: answer.status,
    headers: {
      "content-type": typeof answer.body === "string" ? "text/plain; charset=utf-8" : "application/json",
      "access-control-allow-origin": request.headers.get("origin") ?? "*",
      ...answer.headers,
    },
  });
};

const send = async (response: Response, outgoing: ServerResponse, fault: FaultRule | undefined): Promise<void> => {
  outgoing.writeHead(response.status, [...response.headers].flat());
  if (!response.body) {
    outgoing.end();
    return;
  }
  outgoing.flushHeaders();
  let left = fault?.cutAfterBytes ?? Number.POSITIVE_INFINITY;
  try {
    for await (const piece of response.body) {
      if (fault?.stallMs) await wait(fault.stallMs);
      if (outgoing.destroyed) return;
      const part = piece.length > left ? piece.subarray(0, left) : piece;
      left -= part.length;
      if (!outgoing.write(part)) await drained(outgoing);
      if (left <= 0) {
        // The part already written has to leave before the connection breaks.
        setTimeout(() => outgoing.destroy(), 20);
        return;
      }
    }
    outgoing.end();
  } catch {
    outgoing.destroy();
  }
};

const drained = (outgoing: ServerResponse): Promise<void> =>
  new Promise((done) => {
    outgoing.once("drain", done);
    outgoing.once("close", done);
  });
