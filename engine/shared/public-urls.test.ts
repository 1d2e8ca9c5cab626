import { expect, test } from "vitest";
import { isPrivateHost, normalizePublicHttpsUrl } from "./public-urls.ts";

test("tells hosts of this machine and its network from public ones", () => {
  const privateHosts = [
    ..."intranet localhost printer.local NAS.Home.Arpa. a.localhost [::1] [2001:db8::1]".split(" "),
    ..."0.1.2.3 10.1.2.3 127.0.0.1 100.64.0.1 100.127.9.9 169.254.1.1 172.16.0.1 172.31.0.1".split(" "),
    ..."192.0.0.8 192.168.1.20 198.18.0.1 198.19.0.1 224.0.0.1 255.255.255.255".split(" "),
  ];
  const publicHosts = [
    ..."example.org local.example.org 8.8.8.8 100.63.0.1 100.128.0.1 172.15.0.1 172.32.0.1".split(" "),
    ..."192.0.2.1 198.17.0.1 198.20.0.1 223.255.255.255 10.example.org".split(" "),
  ];
  expect(privateHosts.filter((host) => !isPrivateHost(host))).toEqual([]);
  expect(publicHosts.filter(isPrivateHost)).toEqual([]);
});

test.each([
  [" HTTPS://Example.org:443/a b ", "https://example.org/a%20b"],
  ["http://example.org/", null],
  ["https://me:secret@example.org/", null],
  // Written so, the address is still this machine's.
  ["https://2130706433/", null],
  [`https://example.org/${"a".repeat(8_192)}`, null],
  ["no address", null],
  [undefined, null],
])("normalises %j to %j", (value, expected) => expect(normalizePublicHttpsUrl(value)).toBe(expected));
