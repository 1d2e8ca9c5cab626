import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { EmulatedHost } from "#emulators/network/emulated-host.ts";
import type { FaultRule } from "#emulators/network/faults.ts";
import { createNetwork, type InProcessNetwork } from "#emulators/network/in-process-network.ts";
import { directBackendUrl, gatewayBackendUrl } from "#engine/shared/build-settings.ts";
import { createBackendFetch, createTokenFailoverFetch } from "./backend-fetch.ts";
import { type BackendRoute, chooseRoute } from "./failover-fetch.ts";
import { fetchWithTimeout } from "./fetch-guards.ts";

const relayUrl = "https://relay.example.test/supabase";
const routeUrls = { gateway: gatewayBackendUrl, direct: directBackendUrl, relay: relayUrl } as const;
type Route = keyof typeof routeUrls;

let relayOffersDownloads: boolean;
const world: EmulatedHost = {
  name: "world",
  origins: Object.values(routeUrls).map((url) => new URL(url).origin),
  handle: async ({ url }) => {
    if (!url.endsWith("/auth/v1/health")) return new Response("An answer");
    const offers = relayOffersDownloads && url.startsWith(relayUrl);
    return Response.json({ name: "GoTrue" }, { headers: offers ? { "x-mos-storage-downloads": "1" } : {} });
  },
};

let network: InProcessNetwork;
let backendFetch: typeof fetch;
const options = () => ({ baseUrl: gatewayBackendUrl, apiKey: "key", send: network.fetch });
beforeEach(() => {
  vi.useFakeTimers();
  relayOffersDownloads = false;
  network = createNetwork([world]);
  backendFetch = createBackendFetch({ ...options(), relayUrl });
});
afterEach(() => void vi.useRealTimers());

const spoil = (route: Route, path: string, fault: Omit<FaultRule, "match">): void =>
  network.faults.add({ match: { host: new URL(routeUrls[route]).host, path }, ...fault });

/** How long each route takes to tell of its health. */
const setLatencies = (latencies: Readonly<Record<Route, number>>): void => {
  for (const route of ["gateway", "direct", "relay"] as const) {
    spoil(route, "/health", { delayMs: latencies[route] });
  }
};

const rows = "/rest/v1/nodes";

/** Sends a request to the gateway and tells over which route it went. */
const routeTaken = async (path = rows, method = "GET", send = backendFetch): Promise<Route | undefined> => {
  const answer = send(`${gatewayBackendUrl}${path}`, { method }).then((response) => response.text());
  const outcome = Promise.allSettled([answer]);
  await vi.advanceTimersByTimeAsync(2_500);
  await outcome;
  const url = network.faults.received({ path }).at(-1)?.url;
  return (["gateway", "direct", "relay"] as const).find((route) => url === `${routeUrls[route]}${path}`);
};

test("the first request waits for the quickest route, and for none longer than the probes", async () => {
  setLatencies({ gateway: 300, direct: 100, relay: 200 });
  const answer = backendFetch(`${gatewayBackendUrl}${rows}?select=*`);
  await vi.advanceTimersByTimeAsync(99);
  expect(network.faults.received({ path: rows })).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  await answer;
  expect(network.faults.received({ path: rows })).toMatchObject([{ url: `${directBackendUrl}${rows}?select=*` }]);
});

test("without any healthy route the request is sent all the same, after the probes' time", async () => {
  setLatencies({ gateway: 9_000, direct: 9_000, relay: 9_000 });
  const answer = backendFetch(`${gatewayBackendUrl}${rows}`);
  await vi.advanceTimersByTimeAsync(2_499);
  expect(network.faults.received({ path: rows })).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(await (await answer).text()).toBe("An answer");
});

test("a request that its caller gives up while it waits is never sent", async () => {
  setLatencies({ gateway: 9_000, direct: 9_000, relay: 9_000 });
  const caller = new AbortController();
  const answer = backendFetch(`${gatewayBackendUrl}${rows}`, { signal: caller.signal });
  const failure = expect(answer).rejects.toBe("not wanted");
  await vi.advanceTimersByTimeAsync(1_000);
  caller.abort("not wanted");
  await failure;
  await vi.advanceTimersByTimeAsync(5_000);
  expect(network.faults.received({ path: rows })).toEqual([]);
});

test.each<[string, string, Route]>([
  ["GET", "/rest/v1/remote_agent_devices", "relay"],
  ["PATCH", "/rest/v1/settings", "relay"],
  ["POST", "/rest/v1/rpc/remote_agent_enqueue", "relay"],
  ["POST", "/rest/v1/rpc/remote_agent_withdraw", "gateway"],
  ["POST", "/rest/v1/rpc/report_sync_incident", "gateway"],
  ["POST", "/rest/v1/push_devices", "gateway"],
  ["POST", "/storage/v1/object/attachments/user/a.png", "direct"],
  ["GET", "/storage/v1/object/authenticated/attachments/user/a.png", "direct"],
  ["POST", "/storage/v1/object/list/attachments", "gateway"],
  ["POST", "/auth/v1/oauth/token", "gateway"],
])("%s %s goes over the %s", async (method, path, route) => {
  setLatencies({ gateway: 900, direct: 500, relay: 100 });
  await routeTaken(path, method);
  expect(await routeTaken(path, method)).toBe(route);
});

test("downloads take the relay once it offers them; tokens never do", async () => {
  relayOffersDownloads = true;
  setLatencies({ gateway: 900, direct: 500, relay: 100 });
  expect(await routeTaken("/storage/v1/object/attachments/user/a.png")).toBe("relay");
  relayOffersDownloads = false;
  await vi.advanceTimersByTimeAsync(60_000);
  await routeTaken("/storage/v1/object/attachments/user/a.png");
  // Longer than a penalty, and too early to ask again.
  await vi.advanceTimersByTimeAsync(40_000);
  expect(await routeTaken("/storage/v1/object/attachments/user/a.png")).toBe("direct");
  const tokenFetch = createTokenFailoverFetch(options());
  expect(await routeTaken("/auth/v1/token?grant_type=refresh_token", "POST", tokenFetch)).toBe("direct");
});

test.each<[string, Omit<FaultRule, "match">, boolean]>([
  ["an answer that the backend is overloaded", { response: { status: 503 } }, true],
  ["an answer that the project does not respond", { response: { status: 521 } }, true],
  ["a broken connection", { drop: "before" }, true],
  ["an answer cut short", { cutAfterBytes: 4 }, true],
  ["an answer that comes too late", { delayMs: 2_000 }, true],
  ["an answer that stalls", { stallMs: 2_000 }, true],
  ["a refusal", { response: { status: 404, body: {} } }, false],
])("after %s other routes are taken for half a minute: %s", async (_name, fault, isAvoided) => {
  setLatencies({ gateway: 100, direct: 200, relay: 300 });
  const send = fetchWithTimeout(backendFetch, 1_000);
  expect(await routeTaken(rows, "GET", send)).toBe("gateway");
  spoil("gateway", rows, { ...fault, times: 1 });
  expect(await routeTaken(rows, "GET", send)).toBe("gateway");
  expect(await routeTaken(rows, "GET", send)).toBe(isAvoided ? "direct" : "gateway");
});

test("a caller who gives up says nothing about the route", async () => {
  setLatencies({ gateway: 100, direct: 200, relay: 300 });
  await routeTaken();
  for (const fault of [{ delayMs: 2_000 }, { stallMs: 2_000 }]) {
    spoil("gateway", rows, { ...fault, times: 1 });
    const caller = new AbortController();
    const answer = backendFetch(`${gatewayBackendUrl}${rows}`, { signal: caller.signal }).then((r) => r.text());
    const failure = expect(answer).rejects.toThrow();
    await vi.advanceTimersByTimeAsync(100);
    caller.abort();
    await failure;
    expect(await routeTaken()).toBe("gateway");
  }
});

test("a probe sent before a failure does not lift its penalty", async () => {
  setLatencies({ gateway: 1_000, direct: 1_500, relay: 2_000 });
  await routeTaken();
  await vi.advanceTimersByTimeAsync(60_000);
  spoil("gateway", rows, { response: { status: 502 }, times: 1 });
  // This request begins the second round of probes and fails while they run.
  expect(await routeTaken()).toBe("gateway");
  expect(await routeTaken()).toBe("direct");
});

test("a route that was down is found again when the clock has been set back", async () => {
  spoil("direct", "/health", { drop: "before", times: 1 });
  setLatencies({ gateway: 100, direct: 200, relay: 9_000 });
  expect(await routeTaken()).toBe("gateway");
  vi.setSystemTime(Date.now() - 86_400_000);
  await routeTaken();
  spoil("gateway", rows, { drop: "before", times: 1 });
  await routeTaken();
  expect(await routeTaken()).toBe("direct");
});

const route = (latency: number, change: Partial<BackendRoute> = {}): BackendRoute => {
  return { url: "", latency, failedUntil: 0, generation: 0, eligible: true, ...change };
};

test.each<[string, readonly BackendRoute[], number]>([
  ["stays with a route that is a little slower", [route(100), route(30)], 0],
  ["leaves it for a clearly faster one", [route(100), route(29)], 1],
  ["leaves an unknown one for any known one", [route(Number.POSITIVE_INFINITY), route(2_000)], 1],
  ["takes the earlier of equals", [route(0, { failedUntil: 2 }), route(50), route(50)], 1],
  ["stays on a failed one without another", [route(0, { failedUntil: 2 }), route(0, { eligible: false })], 0],
  ["leaves one that may not serve any more", [route(1, { eligible: false }), route(900)], 1],
])("the choice %s", (_name, routes, chosen) => {
  const [current = route(0)] = routes;
  expect(routes.indexOf(chooseRoute(routes, current, 1))).toBe(chosen);
});
