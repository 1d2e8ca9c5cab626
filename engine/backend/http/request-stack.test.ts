/*
 * Runs the backend client through the stacked fetch layers against an emulated backend on an
 * in-process network. A request passes token refresh, then the backend fetch, then diagnostics and
 * the native adapter, before it reaches that network. The backend and the network are shared by
 * the tests, while `openAccount` gives each a new account, session and pause signal. Faults added
 * to the network then show how the stack copes with refusals, a broken gateway and a pause.
 */
import { getEventListeners } from "node:events";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import type { FaultRule } from "#emulators/network/faults.ts";
import { createNetwork, type InProcessNetwork } from "#emulators/network/in-process-network.ts";
import { createBrowserPlatform } from "#engine/platform/browser-platform.ts";
import { backendAnonKey, backendBaseUrl, gatewayBackendUrl, oauthClientId } from "#engine/shared/build-settings.ts";
import { createBackendClient } from "./backend-client.ts";
import { createBackendFetch, createTokenFailoverFetch } from "./backend-fetch.ts";
import { fetchWithTimeout } from "./fetch-guards.ts";
import { createNativeFetchAdapter } from "./native-fetch-adapter.ts";
import { fetchWithRequestDiagnostics } from "./request-diagnostics.ts";
import { fetchWithTokenRefresh } from "./token-refresh-fetch.ts";

/** The layers as the app stacks them, over the emulated backend. */
let backend: EmulatedBackend;
let network: InProcessNetwork;
beforeAll(async () => {
  backend = await createBackend();
  network = createNetwork([backend]);
});
afterAll(() => network.close());
// Besides dropping old faults this matters for counting: the two requests expected in the last
// test hold only if those of earlier tests are forgotten.
beforeEach(() => network.faults.clear());

const openAccount = async () => {
  const account = await backend.auth.accounts.create();
  let session = await backend.auth.openSession(account);
  const adapter = createNativeFetchAdapter(backendBaseUrl, createBrowserPlatform(), network.fetch);
  const send = fetchWithRequestDiagnostics(adapter, () => undefined);
  const options = { baseUrl: backendBaseUrl, apiKey: backendAnonKey, send };
  // Renewal has a stack of its own, without the refresh layer that calls it, and under the default
  // limit of 30 s.
  const tokenFetch = fetchWithTimeout(createTokenFailoverFetch(options));
  const tokens = {
    refreshAccessToken: async () => {
      const body = new URLSearchParams({
        grant_type: "refresh_token",
        client_id: oauthClientId,
        refresh_token: session.refresh_token,
      });
      const answer = await tokenFetch(`${backendBaseUrl}/auth/v1/oauth/token`, { method: "POST", body });
      // With null the refresh layer repeats nothing and returns the first 401.
      if (!answer.ok) return null;
      // The whole session is replaced, so the next renewal sends the refresh token that came with
      // this answer.
      session = await answer.json();
      return session.access_token;
    },
  };
  const pause = new AbortController();
  const client = createBackendClient({
    url: backendBaseUrl,
    apiKey: backendAnonKey,
    // Reads the variable at each call, so requests after a renewal start with the new token.
    accessToken: async () => session.access_token,
    fetch: fetchWithTokenRefresh(tokens, createBackendFetch(options)),
    signal: () => pause.signal,
  });
  return { account, client, pause, userId: account.id };
};

const canvas = { id: "c1", title: "Tides", created_at: 1, updated_at: 1 };

test("an expired token is renewed on the way, and the write that met it arrives once", async () => {
  const { account, client } = await openAccount();
  backend.auth.expireTokens(account);
  expect(await client.from("canvases").insert(canvas)).toMatchObject({ status: 201, error: null });
  expect((await client.from("canvases").select("id,title")).data).toEqual([{ id: "c1", title: "Tides" }]);
  // The network saw both attempts, the refused one and its repetition, yet the select above finds
  // a single row.
  const written = network.faults.received({ path: "/canvases", method: "POST" });
  expect(written.map(({ status }) => status)).toEqual([401, 201]);
});

test("whoever is signed out learns that he was refused", async () => {
  const { account, client } = await openAccount();
  await backend.auth.endSessions(account);
  expect(await client.from("canvases").select("id")).toMatchObject({ status: 401, data: null });
});

test.each<[string, Omit<FaultRule, "match">]>([
  ["is down", { drop: "before" }],
  ["answers for another", { response: { status: 200, body: "<title>Hotel Wi-Fi</title>" } }],
  ["is overloaded", { response: { status: 503, body: "" } }],
])("a gateway that %s is left alone", async (_name, fault) => {
  const { client, userId } = await openAccount();
  // Only the gateway's host is disturbed, so the request can still succeed by another route.
  network.faults.add({ match: { host: new URL(gatewayBackendUrl).host }, ...fault });
  expect(await client.from("canvases").insert(canvas)).toMatchObject({ status: 201 });
  // 128 and 255 are not valid UTF-8 here, so a detour through text on the way up or down would
  // change the bytes.
  const bytes = new Uint8Array([0, 128, 255, 10]);
  expect((await client.attachments.upload(`${userId}/a.png`, bytes, { contentType: "image/png" })).error).toBeNull();
  const { data } = await client.attachments.download(`${userId}/a.png`);
  expect(new Uint8Array((await data?.arrayBuffer()) ?? [])).toEqual(bytes);
});

test("a pause ends what is running, and what has ended leaves nothing behind on its signal", async () => {
  const { client, pause } = await openAccount();
  const listeners = () => getEventListeners(pause.signal, "abort").length;
  // The caller's own signal is given too, so that two signals have to be joined and let go again.
  await client.from("canvases").select("id").abortSignal(new AbortController().signal);
  expect(listeners()).toBe(0);
  // Longer than the 30 s such a read is allowed, and far longer than the test: only the pause can
  // end it.
  network.faults.add({ match: { path: "/canvases" }, delayMs: 60_000 });
  // Taking `then` here makes sure the query is under way before the pause, even if its builder
  // waits to be awaited.
  const running = client
    .from("canvases")
    .select("id")
    .then((result) => result);
  const received = () => network.faults.received({ path: "/canvases" });
  // One request is the finished select above, the other the delayed one. Pausing before it arrived
  // would test a request that never left.
  await vi.waitFor(() => expect(received()).toHaveLength(2));
  pause.abort(new DOMException("Paused", "AbortError"));
  expect(await running).toMatchObject({ status: 0, error: { message: "AbortError: Paused" } });
  expect(listeners()).toBe(0);
  // The signal stays aborted, so a new query fails before it is sent and the count remains two.
  expect(await client.from("canvases").select("id")).toMatchObject({ status: 0 });
  expect(received()).toHaveLength(2);
});
