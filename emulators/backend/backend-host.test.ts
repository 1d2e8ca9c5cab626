/*
 * Puts the emulated backend behind an emulated network and asks it over HTTP: both routes,
 * separate rows, cross-origin headers and the public key. One backend and one network serve all
 * the tests, so rows stay, and a fault must be cleared by the test that adds it. Addresses from
 * the build settings are first looked up among the listener's routes, and the database clients are
 * built on that.
 */
import { PostgrestClient } from "@supabase/postgrest-js";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type EmulatedNetwork, serveNetwork } from "#emulators/network/serve-network.ts";
import {
  backendAnonKey,
  clientVersion,
  directBackendUrl,
  gatewayBackendUrl,
  siteUrl,
} from "#engine/shared/build-settings.ts";
import { createBackend, type EmulatedBackend } from "./backend-host.ts";

let backend: EmulatedBackend;
let network: EmulatedNetwork;
beforeAll(async () => {
  backend = await createBackend();
  network = await serveNetwork([backend]);
});
afterAll(() => network.close());

/** Where the listener serves an address of the app's settings. */
const served = (address: string): string => {
  // The trailing slash goes, so that callers can append a path: /base/ becomes /base, and the / of
  // a bare origin becomes nothing.
  const { origin, pathname } = new URL(address);
  return `${network.routes[origin]}${pathname.replace(/\/$/, "")}`;
};

/** A new person's tables, over each route. */
const newPerson = async () => {
  // Both clients carry the same token, so they differ in their route alone.
  const { access_token } = await backend.auth.openSession(await backend.auth.accounts.create());
  const headers = { apikey: backendAnonKey, authorization: `Bearer ${access_token}` };
  const over = (url: string) => new PostgrestClient(`${served(url)}/rest/v1`, { headers, retry: false });
  return { gateway: over(gatewayBackendUrl), direct: over(directBackendUrl) };
};
const canvas = { id: "c1", title: "Tides", created_at: 1, updated_at: 1 };

test("both routes lead to the same rows, and each person has his own", async () => {
  const [one, other] = [await newPerson(), await newPerson()];
  expect((await one.gateway.from("canvases").insert(canvas)).error).toBeNull();
  expect((await one.direct.from("canvases").select("id,title")).data).toEqual([{ id: "c1", title: "Tides" }]);
  expect((await other.direct.from("canvases").select("*")).data).toEqual([]);
  // The first person already has a row with the id c1, yet this insert succeeds: one person's ids
  // do not block another's.
  expect((await other.gateway.from("canvases").insert({ ...canvas, title: "Mine" })).error).toBeNull();
});

test("the gateway can be down while the direct route lives", async () => {
  // Health is among the paths that need the public key; without it the answer would be 401.
  const health = (url: string) => fetch(`${served(url)}/auth/v1/health`, { headers: { apikey: backendAnonKey } });
  network.faults.add({ match: { host: new URL(gatewayBackendUrl).host }, drop: "before" });
  await expect(health(gatewayBackendUrl)).rejects.toThrow();
  expect(await (await health(directBackendUrl)).json()).toMatchObject({ name: "GoTrue" });
  network.faults.clear();
  expect((await health(gatewayBackendUrl)).status).toBe(200);
});

test("the app's pages may ask and read, others may not", async () => {
  const address = `${served(gatewayBackendUrl)}/rest/v1/canvases`;
  // Without this header an OPTIONS request does not count as a preflight and would be routed like
  // any other.
  const asked = { "access-control-request-method": "PATCH" };
  const preflight = async (origin: string) =>
    (await fetch(address, { method: "OPTIONS", headers: { ...asked, origin } })).headers;
  const granted = await preflight("capacitor://localhost");
  expect(granted.get("access-control-allow-origin")).toBe("capacitor://localhost");
  expect(granted.get("access-control-allow-headers")).toContain("x-mossferry-version");
  expect((await preflight("https://example.com")).get("access-control-allow-origin")).toBeNull();
  // The key is right but there is no bearer token. The 401 must still carry the origin, or the
  // page could not read it.
  const refused = await fetch(address, { headers: { origin: "https://localhost", apikey: backendAnonKey } });
  expect([refused.status, refused.headers.get("access-control-allow-origin")]).toEqual([401, "https://localhost"]);
});

test("requests need the public key, except those to the models", async () => {
  const status = async (address: string, headers = {}) => (await fetch(address, { headers })).status;
  expect(await status(`${served(gatewayBackendUrl)}/auth/v1/health`)).toBe(401);
  const access = `${served(directBackendUrl)}/functions/v1/model-proxy/access`;
  expect(await status(access, { "x-mossferry-version": clientVersion })).toBe(200);
  // The prefix is looked up before the key is checked, so an unknown path gives 404 even without a
  // key.
  expect(await status(`${served(gatewayBackendUrl)}/elsewhere/v1`)).toBe(404);
  expect(await status(served(new URL(gatewayBackendUrl).origin))).toBe(404);
  expect(await (await fetch(`${served(siteUrl)}/updates/latest.json`)).json()).toMatchObject({
    html_url: `${siteUrl}/downloads/`,
  });
});
