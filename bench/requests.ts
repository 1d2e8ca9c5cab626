import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { createBackendFetch } from "#engine/backend/http/backend-fetch.ts";
import { fetchWithSignal } from "#engine/backend/http/fetch-guards.ts";
import { createNativeFetchAdapter } from "#engine/backend/http/native-fetch-adapter.ts";
import { fetchWithRequestDiagnostics } from "#engine/backend/http/request-diagnostics.ts";
import { fetchWithTokenRefresh } from "#engine/backend/http/token-refresh-fetch.ts";
import { createBrowserPlatform } from "#engine/platform/browser-platform.ts";
import { backendAnonKey, backendBaseUrl } from "#engine/shared/build-settings.ts";

/** What the layers of a sync request add to the same request without them, over a connection inside this machine. */
const file = new Uint8Array(20_000_000);
const server = createServer((incoming, outgoing) => {
  incoming.resume();
  outgoing.end(incoming.url === "/file" ? file : '{"name":"GoTrue"}');
});
await new Promise<void>((done) => server.listen(0, "localhost", done));
const { port } = server.address() as AddressInfo;

const bare: typeof fetch = (input, init) =>
  fetch(`http://localhost:${port}/${String(input).includes("/storage/") ? "file" : "rows"}`, init);
const traced = fetchWithRequestDiagnostics(
  createNativeFetchAdapter(backendBaseUrl, createBrowserPlatform(), bare),
  (trace) => void JSON.stringify(trace),
);
const backendFetch = createBackendFetch({ baseUrl: backendBaseUrl, apiKey: backendAnonKey, send: traced });
const account = new AbortController();
const layered = fetchWithSignal(
  fetchWithTokenRefresh({ refreshAccessToken: async () => null }, backendFetch),
  () => account.signal,
);

const measure = async (send: typeof fetch, path: string, init: RequestInit, times: number): Promise<number> => {
  const started = performance.now();
  for (let count = 0; count < times; count += 1) {
    await (await send(backendBaseUrl + path, init)).arrayBuffer();
  }
  return (performance.now() - started) / times;
};

const write = { method: "POST", headers: { authorization: "Bearer token" }, body: "x".repeat(8_000) };
for (const [name, path, init, times] of [
  ["a read", "/rest/v1/nodes", {}, 1_000],
  ["a write of 8 kB", "/rest/v1/nodes", write, 1_000],
  ["a download of 20 MB", "/storage/v1/object/attachments/a/b", {}, 20],
] as const) {
  const rounds = { bare: [] as number[], layered: [] as number[] };
  for (let round = 0; round < 5; round += 1) {
    rounds.bare.push(await measure(bare, path, init, times));
    rounds.layered.push(await measure(layered, path, init, times));
  }
  const [without, through] = [Math.min(...rounds.bare), Math.min(...rounds.layered)];
  console.log(`${name}: ${through.toFixed(2)} ms, ${(through / without).toFixed(2)} times the bare request`);
}
server.closeAllConnections();
server.close();
