/*
 * Runs one echoing host behind a real listener and checks what clients see: addresses, faults,
 * connection reuse, refused callers and web sockets. Each test gets a fresh network and an empty
 * `handled` list, so rules and records don't leak from one to the next. `ask` sends a request
 * through the route of an origin and returns status and text in one string. The last test uses
 * `createNetwork` directly, where fake timers can drive the waits.
 */
import { Agent, get } from "node:http";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import type { EmulatedHost } from "./emulated-host.ts";
import type { FaultRule } from "./faults.ts";
import { createNetwork } from "./in-process-network.ts";
import { type EmulatedNetwork, serveNetwork } from "./serve-network.ts";

const gateway = "https://gateway.example.test";
const direct = "https://direct.example.test";
const handled: string[] = [];

const echo: EmulatedHost = {
  name: "echo",
  origins: [gateway, direct],
  // Status 201 tells the host's own answers from those of faults and of the server. The URL is
  // noted before the body is read, so `handled` shows that a request arrived even if its answer is
  // lost.
  handle: async (request) => {
    handled.push(request.url);
    return new Response(`${request.method} ${request.url} ${await request.text()}`, { status: 201 });
  },
  openSocket: (socket, request) => {
    socket.send(request.url);
    socket.onMessage((message) => socket.send(`heard ${message}`));
  },
};

let network: EmulatedNetwork;
beforeEach(async () => {
  handled.length = 0;
  network = await serveNetwork([echo]);
});
afterEach(() => network.close());

const ask = async (path: string, init?: RequestInit, origin = gateway): Promise<string> => {
  const response = await fetch(`${network.routes[origin]}${path}`, init);
  return `${response.status} ${await response.text()}`;
};

test("a request arrives with the address the client meant, and is noted", async () => {
  expect(await ask("/a?b=1", { method: "PUT", body: "words" })).toBe(`201 PUT ${gateway}/a?b=1 words`);
  // An unknown host is turned away before the network sees the request, so it adds no record.
  await fetch(`${network.url}/unknown.example.test/`).then((response) => expect(response.status).toBe(404));
  expect(network.faults.received({ path: "?b=" })).toMatchObject([
    { host: "echo", method: "PUT", url: `${gateway}/a?b=1`, body: "words", status: 201 },
  ]);
});

// The last column is how many requests reach the host: a drop "after" and a cut still count 1. A
// drop fails the fetch itself, while a cut lets status and headers through and fails only when the
// text is read.
test.each<[string, Omit<FaultRule, "match">, string | RegExp, number]>([
  ["a refusal", { response: { status: 503, body: { code: "BUSY" } } }, '503 {"code":"BUSY"}', 0],
  ["nonsense", { response: { status: 200, body: "<html>" } }, "200 <html>", 0],
  ["a connection dropped before", { drop: "before" }, /fetch failed/, 0],
  ["a connection dropped after", { drop: "after" }, /fetch failed/, 1],
  ["an answer cut short", { cutAfterBytes: 5 }, /terminated/, 1],
])("%s happens once and only where it is meant", async (_name, fault, outcome, reached) => {
  network.faults.add({ match: { host: "gateway.example.test", path: "/x" }, times: 1, ...fault });
  // Neither this OPTIONS request nor the one to the other origin may use up the rule, which is
  // good for one request. Both origins belong to "echo", so the rule names the full host name to
  // tell them apart.
  await fetch(`${network.routes[gateway]}/x`, { method: "OPTIONS" });
  expect(await ask("/x", {}, direct)).toContain("201");
  handled.length = 0;
  const first = ask("/x");
  if (typeof outcome === "string") expect(await first).toBe(outcome);
  else await expect(first).rejects.toThrow(outcome);
  expect(handled).toHaveLength(reached);
  expect(await ask("/x")).toContain("201");
});

test("a cut answer delivers what came before the cut", async () => {
  network.faults.add({ match: {}, cutAfterBytes: 7 });
  const response = await fetch(`${network.routes[gateway]}/x`);
  const reader = response.body?.getReader();
  expect(new TextDecoder().decode((await reader?.read())?.value)).toBe("GET htt");
  await expect(reader?.read()).rejects.toThrow();
});

test("connections are kept, but a request that may be dropped never comes on a used one", async () => {
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  const isOnUsedConnection = (): Promise<boolean> =>
    new Promise((done, failed) => {
      const request = get(`${network.routes[gateway]}/x`, { agent }, (response) => {
        // The pause lets the socket return to the agent's pool, or close, before the next request
        // picks one.
        response.resume().on("end", () => setTimeout(() => done(request.reusedSocket), 10));
      }).on("error", failed);
    });
  expect([await isOnUsedConnection(), await isOnUsedConnection()]).toEqual([false, true]);
  // No request here matches this path. That a drop rule is in force at all is enough to end reuse,
  // as `mayDrop` does not look at what a rule matches.
  network.faults.add({ match: { path: "/elsewhere" }, drop: "before" });
  // Adding the rule closes idle connections on the server's side; the agent needs a moment to
  // notice and let go of its socket.
  await vi.waitFor(() => expect(Object.keys(agent.freeSockets)).toEqual([]));
  expect([await isOnUsedConnection(), await isOnUsedConnection()]).toEqual([false, false]);
  agent.destroy();
});

test("a host learns when the client leaves in the middle of an answer", async () => {
  const left = Promise.withResolvers<void>();
  // The stream never closes by itself, so `left` can resolve only through `cancel`.
  const endless = new ReadableStream({
    start: (controller) => controller.enqueue(new TextEncoder().encode("once upon a time")),
    cancel: () => left.resolve(),
  });
  vi.spyOn(echo, "handle").mockResolvedValueOnce(new Response(endless));
  const leaving = new AbortController();
  await fetch(`${network.routes[gateway]}/story`, { signal: leaving.signal });
  leaving.abort();
  await left.promise;
});

test("something can happen elsewhere just before a request is answered", async () => {
  // The inner request is a GET and so misses the PATCH rule; if it matched, each request would
  // start another before it was handled.
  network.faults.add({ match: { method: "PATCH" }, before: () => ask("/other-device") });
  await ask("/this-device", { method: "PATCH" });
  expect(handled).toEqual([`${gateway}/other-device`, `${gateway}/this-device`]);
});

test("what was received is known to this process alone, since it holds the tokens of who asked", async () => {
  await ask("/x", { headers: { authorization: "Bearer secret-token" } });
  expect(JSON.stringify(network.faults.received())).toContain("secret-token");
  // The first part of a path is read as a host name, so "_network" and "received" are just unknown
  // hosts.
  for (const path of ["/_network/received", "/received", "/"]) {
    const response = await fetch(network.url + path);
    expect([response.status, await response.text()], path).toEqual([404, expect.not.stringContaining("secret-token")]);
  }
});

test("pages from elsewhere get no answer", async () => {
  const status = async (headers: HeadersInit) => (await fetch(`${network.routes[gateway]}/x`, { headers })).status;
  expect(await status({ origin: "https://example.com" })).toBe(403);
  expect(await status({ origin: "http://localhost.example.com" })).toBe(403);
  expect(await status({ "sec-fetch-site": "cross-site" })).toBe(403);
  // An Origin header decides alone when there is one; `sec-fetch-site` counts only without it.
  expect(await status({ origin: "http://localhost:5173", "sec-fetch-site": "cross-site" })).toBe(201);
  expect(await status({ origin: "capacitor://localhost" })).toBe(201);
});

test("web sockets reach their host, and can be refused or cut", async () => {
  const talk = (): Promise<readonly string[]> =>
    new Promise((done) => {
      const heard: string[] = [];
      const socket = new WebSocket(`${network.routes[gateway]?.replace("http", "ws")}/live`);
      socket.on("open", () => socket.send("hello"));
      socket.on("message", (message) => {
        heard.push(String(message));
        if (heard.length === 2) socket.close();
      });
      socket.on("error", (error) => heard.push(error.message));
      socket.on("close", (code) => done([...heard, String(code)]));
    });
  // 1005 means a close without a code, as `socket.close()` sends; 1006 below means that the
  // connection ended without a closing handshake.
  expect(await talk()).toEqual([`${gateway}/live`, "heard hello", "1005"]);
  network.faults.add({ match: { path: "/live" }, times: 1, response: { status: 503 } });
  expect(await talk()).toEqual(["Unexpected server response: 503", "1006"]);
  // The allowance is exactly the length of the first message, so that one arrives and "heard
  // hello" does not.
  network.faults.add({ match: { path: "/live" }, times: 1, cutAfterBytes: `${gateway}/live`.length });
  expect(await talk()).toEqual([`${gateway}/live`, "1006"]);
});

test("closing does not wait for web sockets that a fault holds up", async () => {
  const other = await serveNetwork([echo]);
  other.faults.add({ match: {}, delayMs: 60_000 });
  const socket = new WebSocket(`${other.routes[gateway]?.replace("http", "ws")}/live`);
  const refused = new Promise((done) => void socket.on("error", done));
  // Once the request is on record, the socket is held by the one-minute delay, which is the state
  // that closing has to cope with.
  await vi.waitFor(() => expect(other.faults.received()).toHaveLength(1));
  await other.close();
  await refused;
});

test("in the same process, waits follow the test's clock and an abort ends them", async () => {
  vi.useFakeTimers();
  try {
    const { fetch, faults } = createNetwork([echo]);
    // The rule starts at 0 and ends at 60,000 ms. The slow request is answered at 30,000; after
    // another 30,000 the rule has just expired, so "/quick" is answered without moving the clock.
    faults.add({ match: {}, forMs: 60_000, delayMs: 30_000 });
    const slow = fetch(`${gateway}/slow`);
    // The expectation is attached at once, since this call rejects long before it is awaited below
    // and would otherwise count as an unhandled rejection.
    const timedOut = expect(fetch(`${gateway}/slow`, { signal: AbortSignal.abort("enough") })).rejects.toBe("enough");
    await vi.advanceTimersByTimeAsync(29_999);
    expect(handled).toEqual([]);
    await vi.advanceTimersByTimeAsync(1);
    expect((await slow).status).toBe(201);
    await timedOut;
    await vi.advanceTimersByTimeAsync(30_000);
    expect((await fetch(`${gateway}/quick`)).status).toBe(201);
    await expect(fetch("https://elsewhere.example.test")).rejects.toThrow(TypeError);
  } finally {
    vi.useRealTimers();
  }
});
