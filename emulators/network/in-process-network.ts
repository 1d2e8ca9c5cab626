/*
 * Routes fetch calls to emulated hosts by URL host and applies at most one fault to each. `fetch`
 * builds a Request for `send`, which reads the body, records the request, waits or drops it if the
 * fault says so, then takes a response from the fault or from the host. With a fault, the response
 * body also runs through `spoiled` and `streamOf`. `orAborted` wraps all of this, so an abort
 * settles the call even while the work goes on.
 */
import { wait } from "#engine/shared/async.ts";
import type { EmulatedHost } from "./emulated-host.ts";
import { FaultInjector } from "./fault-injector.ts";
import type { FaultRule, ReceivedRequest } from "./faults.ts";

/** The emulated hosts as one network inside this process, without a listener. Its waits obey faked timers. */
export interface InProcessNetwork {
  /** As the global one, for the emulated hosts alone. Whatever breaks a connection rejects with a TypeError. */
  readonly fetch: typeof fetch;
  readonly faults: FaultInjector;
  /** The emulator of this host name, with the whole origin. */
  find(hostName: string): { readonly host: EmulatedHost; readonly origin: string } | undefined;
  close(): Promise<void>;
}

const noted = 65_536;

export const createNetwork = (hosts: readonly EmulatedHost[]): InProcessNetwork => {
  const faults = new FaultInjector();
  // The key is the URL's host: it includes a port, except the scheme's default one. If two origins
  // share a key, the later one wins.
  const byHostName = new Map(
    hosts.flatMap((host) => host.origins.map((origin) => [new URL(origin).host, { host, origin }] as const)),
  );

  const send = async (sent: Request): Promise<Response> => {
    const host = byHostName.get(new URL(sent.url).host)?.host;
    if (!host) throw new TypeError("fetch failed", { cause: new Error(`No such host here: ${sent.url}`) });
    // A request's body can be read only once, so it is read here for the record and put into a
    // fresh Request for the host.
    const sentBody = sent.body ? new Uint8Array(await sent.arrayBuffer()) : null;
    const { request: received, fault, noteStatus } = faults.receive(describeRequest(host, sent, sentBody));
    if (fault?.delayMs) await wait(fault.delayMs, sent.signal);
    if (fault?.drop === "before") throw connectionClosed();
    const { method, url, headers, signal } = sent;
    const request = new Request(url, { method, headers, body: sentBody, signal });
    // A fault's own response skips the host entirely, and `before` with it.
    const response = fault?.response
      ? faultResponse(fault.response, request)
      : await responseOf(host, request, () => fault?.before?.(received));
    // Thrown ahead of `noteStatus`, so the record keeps its null status although the host has
    // answered.
    if (fault?.drop === "after") throw connectionClosed();
    noteStatus(response.status);
    if (!response.body) return response;
    const body = fault ? streamOf(spoiled(response.body, fault, signal)) : response.body;
    // The pipe ties the body to the signal: an abort after the headers still errors the reader's
    // side and cancels the host's stream.
    return new Response(body.pipeThrough(new TransformStream(), { signal }), response);
  };

  return {
    fetch: async (input, init) => {
      const request = new Request(input, init);
      return await orAborted(send(request), request.signal);
    },
    faults,
    find: (hostName) => byHostName.get(hostName),
    close: async () => {
      for (const host of hosts) await host.close?.();
    },
  };
};

export const describeRequest = (
  host: EmulatedHost,
  { method, url, headers }: Request,
  body: Uint8Array | null,
): Omit<ReceivedRequest, "at" | "status"> => ({
  host: host.name,
  method,
  url,
  headers: Object.fromEntries(headers),
  body: body ? new TextDecoder().decode(body.subarray(0, noted)) : "",
});

/** An emulator that fails is a fault of ours: seen in the console, and a response like any server's for the client. */
const responseOf = async (host: EmulatedHost, request: Request, before: () => unknown): Promise<Response> => {
  try {
    await before();
    return await host.handle(request);
  } catch (error) {
    // After an abort the failure is only the client leaving, so it is passed on without a log
    // entry or a 500.
    if (request.signal.aborted) throw error;
    console.error(`The emulated ${host.name} failed at ${request.method} ${request.url}`, error);
    return new Response("Internal Server Error", { status: 500 });
  }
};

type FaultResponse = NonNullable<FaultRule["response"]>;

const faultResponse = ({ status, headers, body }: FaultResponse, request: Request): Response => {
  const isText = typeof body === "string";
  // The Response constructor throws when one of these statuses comes with a body.
  const withoutBody = body === undefined || [204, 205, 304].includes(status);
  return new Response(withoutBody ? null : isText ? String(body) : JSON.stringify(body), {
    status,
    headers: {
      "content-type": isText ? "text/plain; charset=utf-8" : "application/json",
      "access-control-allow-origin": request.headers.get("origin") ?? "*",
      ...headers,
    },
  });
};

/** Read piece by piece on demand, so that what was let through has arrived before the connection breaks. */
async function* spoiled(
  body: ReadableStream<Uint8Array<ArrayBuffer>>,
  { cutAfterBytes: allowed = Number.POSITIVE_INFINITY, stallMs = 0 }: FaultRule,
  signal: AbortSignal,
): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  // With 7 bytes allowed and pieces of 5 and 5, the first passes whole, the second is trimmed to
  // 2, and `left` falls to -3, which breaks the connection. A body of exactly 7 bytes breaks too,
  // after its last byte; a shorter one ends normally.
  let left = allowed;
  if (left <= 0) throw connectionClosed();
  for await (const piece of body) {
    if (stallMs > 0) await wait(stallMs, signal);
    yield piece.subarray(0, left);
    left -= piece.length;
    if (left <= 0) throw connectionClosed();
  }
}

const streamOf = (pieces: AsyncGenerator<Uint8Array<ArrayBuffer>>): ReadableStream<Uint8Array<ArrayBuffer>> =>
  new ReadableStream(
    {
      pull: async (controller) => {
        const { done, value } = await pieces.next();
        if (done) controller.close();
        else controller.enqueue(value);
      },
      cancel: async () => void (await pieces.return(undefined)),
    },
    { highWaterMark: 0 },
  );

const connectionClosed = (): Error => new TypeError("fetch failed", { cause: new Error("The connection was closed") });

/** An abort reaches the caller at once, whether or not the host notices it. */
const orAborted = <Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> => {
  const { promise, reject } = Promise.withResolvers<never>();
  const stop = (): void => reject(signal.reason);
  // A signal that is already aborted fires no more events, so the listener alone would miss it.
  if (signal.aborted) stop();
  signal.addEventListener("abort", stop, { once: true });
  return Promise.race([work, promise]).finally(() => signal.removeEventListener("abort", stop));
};
