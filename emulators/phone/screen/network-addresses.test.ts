/*
 * Checks that toApp undoes toNetwork for routed addresses and for the phone's own HTTP path, and
 * that both leave other addresses as they are.
 */
import { expect, test } from "vitest";
import { createNetworkAddresses } from "./network-addresses.ts";

const page = "http://localhost:4310";
const { toApp, toNetwork } = createNetworkAddresses({ "https://a.test": "http://localhost:4311/a.test" }, page);

test("emulated addresses have two names, all others one", () => {
  for (const asked of ["https://a.test/x/y?z=1&u=https%3A%2F%2Fb", "wss://a.test/socket"]) {
    const there = toNetwork(asked);
    // The number changes from call to call, so only its form is checked.
    expect(there).toMatch(/^(?:http|ws):\/\/via\d+\.localhost:4311\/a\.test\//);
    expect(toApp(there)).toBe(asked);
  }
  // The first two miss the route by host ending and by scheme: an origin has to match whole.
  for (const other of [
    "https://a.test.evil/x",
    "http://a.test/x",
    "https://b.test/x",
    "./main.js",
    "/",
    "blob:x",
    "",
  ]) {
    expect(toNetwork(other)).toBe(other);
    expect(toApp(other)).toBe(other);
  }
  const native = `${page}/_capacitor_http_interceptor_?u=x`;
  expect(toNetwork(native)).toMatch(/^http:\/\/via\d+\.localhost:4310\/_capacitor/);
  expect(toApp(toNetwork(native))).toBe(native);
});
