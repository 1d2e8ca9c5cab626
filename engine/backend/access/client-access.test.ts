/*
 * Runs the version check against an emulated backend and looks at two things: how the check ends
 * and which routes it asked, in order. Faults added to the network spoil single requests, and a
 * faked clock moves the minute of a pass and the deadline without waiting. Backend and network
 * serve all the tests; faults and clock are reset after each.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import type { FaultRule } from "#emulators/network/faults.ts";
import { createNetwork, type InProcessNetwork } from "#emulators/network/in-process-network.ts";
import { directBackendUrl, gatewayBackendUrl, siteUrl } from "#engine/shared/build-settings.ts";
import { createClientAccessCheck } from "./client-access.ts";

let backend: EmulatedBackend;
let network: InProcessNetwork;
beforeAll(async () => {
  backend = await createBackend();
  network = createNetwork([backend]);
});
afterAll(() => network.close());
beforeEach(() => void vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"] }));
afterEach(() => {
  network.faults.clear();
  vi.useRealTimers();
});

const openCheck = (baseUrl = gatewayBackendUrl) => createClientAccessCheck(baseUrl, { send: network.fetch });

/** Served by the same host, but no known route of the backend. */
const loneUrl = siteUrl;
const routeNames = { [new URL(gatewayBackendUrl).host]: "gateway", [new URL(directBackendUrl).host]: "direct" };

/** The routes asked, in order. */
const asked = () => network.faults.received().map(({ url }) => routeNames[new URL(url).host] ?? "lone");

test("callers share one question, and a pass holds for a minute", async () => {
  const check = openCheck();
  await Promise.all([check(), check()]);
  // A pass holds while less than 60,000 ms have gone by: at 59,999 nothing is asked, and one more
  // millisecond brings the second question.
  vi.advanceTimersByTime(59_999);
  await check();
  expect(asked()).toEqual(["gateway"]);
  vi.advanceTimersByTime(1);
  await check();
  expect(asked()).toEqual(["gateway", "gateway"]);
});

test("an old version is refused at once", async () => {
  const { oldestVersion } = backend.models;
  // The other tests use the same backend, so the old value is put back below.
  backend.models.oldestVersion = "99.0.0";
  await expect(openCheck()()).rejects.toThrow("UPGRADE_REQUIRED");
  backend.models.oldestVersion = oldestVersion;
  expect(asked()).toEqual(["gateway"]);
});

type Fault = Omit<FaultRule, "match">;
const down: Fault = { drop: "before" };
/**
 * Far longer than the 10,000 ms that the check grants a route by default.
 */
const silent: Fault = { delayMs: 60_000 };
const nonsense: Fault = { response: { status: 200, body: "<title>Hotel Wi-Fi</title>" } };
const refusing: Fault = { response: { status: 200, body: { allowed: false } } };

test.each<[string, readonly Fault[], string, readonly string[], boolean]>([
  ["an unreachable route", [down], gatewayBackendUrl, ["gateway", "direct"], true],
  ["a silent route", [silent], gatewayBackendUrl, ["gateway", "direct"], true],
  ["a route that does not know", [refusing], gatewayBackendUrl, ["gateway", "direct"], true],
  ["two routes that do not know", [refusing, refusing], gatewayBackendUrl, ["gateway", "direct"], false],
  ["two broken routes", [nonsense, down], gatewayBackendUrl, ["gateway", "direct"], false],
  ["the only route, unreachable once", [down, refusing], loneUrl, ["lone", "lone"], false],
  ["the only route, which does not know", [refusing], loneUrl, ["lone"], false],
])("after %s", async (_name, faults, baseUrl, hosts, passes) => {
  // Each rule is good for one request, so the faults meet the requests in turn. Once they are used
  // up the backend itself answers: after a single fault on the gateway, the direct route lets the
  // check pass.
  for (const fault of faults) network.faults.add({ match: {}, times: 1, ...fault });
  const check = openCheck(baseUrl);
  // The outcome is caught but not awaited yet, because a silent route ends only when the clock is
  // moved while the check is running.
  const outcome = check().then(
    () => true,
    ({ message }) => message,
  );
  if (faults.includes(silent)) await vi.advanceTimersByTimeAsync(10_000);
  expect([await outcome, asked()]).toEqual([passes || "CLIENT_VERSION_VERIFICATION_FAILED", hosts]);
  if (!passes) {
    // A failure is never remembered.
    network.faults.add({ match: {}, response: { status: 200, body: { allowed: true } } });
    // This would reject if the earlier failure were kept.
    await check();
  }
});
