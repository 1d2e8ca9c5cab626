/*
 * Tests the phone network against a local HTTP server, and the address rules by direct calls. The
 * routes lead made-up origins to that server, which could not be asked by its own address. The
 * list of received requests is shared and grows from test to test, so checks look at its last
 * entry or compare its length.
 */
import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createPhoneNetwork } from "./phone-network.ts";
import { isAllowedAddress, reachOf } from "./private-addresses.ts";

let server: Server;
let routes: Record<string, string>;
const received: IncomingMessage[] = [];

/** Redirects to what the query says. */
beforeAll(async () => {
  server = createServer((incoming, outgoing) => {
    received.push(incoming);
    const { searchParams } = new URL(incoming.url ?? "", "http://localhost");
    const to = searchParams.get("to");
    // The body echoes the method, which shows what a redirect made of the request.
    outgoing.writeHead(to ? 302 : 200, to ? { location: to } : {}).end(`${incoming.method}`);
  });
  await new Promise<void>((done) => server.listen(0, "localhost", done));
  const local = `http://localhost:${(server.address() as AddressInfo).port}`;
  routes = {
    "https://one.test": `${local}/one`,
    "https://two.test": `${local}/two`,
    "http://plain.test": `${local}/plain`,
  };
});
afterAll(() => server.close());

/**
 * A failure becomes its message, so the result is either a response or a string.
 */
const ask = (url: string, method = "GET", headers = {}) =>
  createPhoneNetwork(routes)({ url, method, headers }).catch((error: Error) => error.message);

test("redirects are followed as a phone follows them, and never inwards", async () => {
  const secret = { authorization: "Bearer key", "x-own": "kept" };
  // The 302 turns POST into GET, and the change of host drops the authorization header while
  // "x-own" travels on.
  const followed = await ask("https://one.test/a?to=https://two.test/b", "POST", secret);
  expect(followed).toMatchObject({ status: 200, url: "https://two.test/b" });
  expect(typeof followed === "string" ? followed : await text(followed.body)).toBe("GET");
  expect(received.at(-1)?.headers).toMatchObject({ "x-own": "kept" });
  expect(received.at(-1)?.headers.authorization).toBeUndefined();

  // From https to http the redirect is handed back unfollowed. The next one keeps its scheme and
  // is followed, but its target has no route and is refused by address.
  expect(await ask("https://one.test/a?to=http://plain.test/b")).toMatchObject({ status: 302 });
  expect(await ask("http://plain.test/a?to=http://169.254.169.254/latest")).toContain("out of this phone's reach");
});

test("this machine is out of reach by any name", async () => {
  const { port } = server.address() as AddressInfo;
  const count = received.length;
  for (const host of ["localhost", "127.0.0.1", "[::1]", "0.0.0.0", "2130706433", "[::ffff:127.0.0.1]"]) {
    expect(await ask(`http://${host}:${port}/`), host).toContain("out of this phone's reach");
  }
  // An unchanged count proves that the refusal came before any request was sent.
  expect(received.length).toBe(count);
});

test("the local network is open to the user's own model server alone", () => {
  const chat = "http://192.168.1.20:11434/v1/chat/completions";
  // Only the first case opens the local network; the same address with an Authorization header
  // already falls back to public reach.
  const cases = [
    { reach: "local-network", method: "POST", url: chat, headers: ["content-type"] },
    { reach: "public", method: "POST", url: chat, headers: ["Authorization"] },
    { reach: "public", method: "GET", url: "http://192.168.1.1/admin", headers: [] },
    { reach: "public", method: "POST", url: "https://looks.public/v1/chat/completions", headers: [] },
  ];
  for (const { reach, method, url, headers } of cases) {
    expect(reachOf(method, new URL(url), headers), `${method} ${url} ${headers}`).toBe(reach);
  }
  expect(isAllowedAddress("192.168.1.20", "local-network")).toBe(true);
  expect(isAllowedAddress("169.254.169.254", "local-network")).toBe(false);
  const inside = ["10.0.0.1", "172.31.0.1", "100.100.100.200", "fd12::1", "fe80::1", "::ffff:10.0.0.1", "2002:a00:1::"];
  for (const address of inside) expect(isAllowedAddress(address, "public"), address).toBe(false);
  for (const address of ["93.184.215.14", "2606:2800:21f::1"]) {
    expect(isAllowedAddress(address, "public"), address).toBe(true);
  }
});
