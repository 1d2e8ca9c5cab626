import { lookup } from "node:dns";
import { BlockList, isIP, type LookupFunction } from "node:net";
import { checkProviderEndpoint, isPrivateNetworkHost } from "#engine/store/records/provider-endpoint-policy.ts";

/** What a request may reach. A phone on the same network as this machine is no way into that network. */
export type Reach = "public" | "local-network";

/** The local network is open to the one call that the app's own rules send there: to the user's model server, no key in the clear. */
export const reachOf = (method: string, url: URL, headerNames: readonly string[]): Reach => {
  const sendsKey = headerNames.some((name) => /^(?:authorization|x-api-key|x-goog-api-key)$/i.test(name));
  const isModelCall = method === "POST" && url.pathname.endsWith("/chat/completions");
  if (!isModelCall || !isPrivateNetworkHost(url.hostname)) return "public";
  try {
    checkProviderEndpoint("ollama", url.href, sendsKey);
    return "local-network";
  } catch {
    return "public";
  }
};

export const isAllowedAddress = (address: string, reach: Reach): boolean => {
  const family = isIP(address) === 6 ? "ipv6" : "ipv4";
  return !neverReached.check(address, family) && (reach === "local-network" || !localNetwork.check(address, family));
};

/** Finds a host's addresses and fails when one of them is out of reach, so that no name can point inwards. */
export const guardedLookup =
  (reach: Reach): LookupFunction =>
  (hostname, options, done) => {
    lookup(hostname, { ...options, all: true }, (error, addresses) => {
      const refused = error ? undefined : addresses.find(({ address }) => !isAllowedAddress(address, reach));
      if (error) done(error, []);
      else if (refused) done(unreachable(hostname, refused.address), []);
      else if (options.all) done(null, addresses);
      else done(null, addresses[0]?.address ?? "", addresses[0]?.family);
    });
  };

export const unreachable = (host: string, address: string): NodeJS.ErrnoException =>
  Object.assign(new Error(`${host} (${address}) is out of this phone's reach`), { code: "EHOSTUNREACH" });

const blockList = (subnets: readonly string[]): BlockList => {
  const list = new BlockList();
  for (const subnet of subnets) {
    const [address = "", prefix] = subnet.split("/");
    list.addSubnet(address, Number(prefix), isIP(address) === 6 ? "ipv6" : "ipv4");
  }
  return list;
};

/**
 * This machine itself, the addresses where cloud machines are told their secrets, and what belongs to no public machine,
 * old ways of writing an IPv4 address among it.
 */
const neverReached = blockList([
  "0.0.0.0/8",
  "127.0.0.0/8",
  "169.254.169.254/32",
  "192.0.0.0/24",
  "192.0.2.0/24",
  "198.18.0.0/15",
  "198.51.100.0/24",
  "203.0.113.0/24",
  "224.0.0.0/3",
  "::/96",
  "64:ff9b:1::/48",
  "2001:db8::/32",
  "2002::/16",
  "fd00:ec2::254/128",
  "fec0::/10",
  "ff00::/8",
]);

const localNetwork = blockList([
  "10.0.0.0/8",
  "100.64.0.0/10",
  "169.254.0.0/16",
  "172.16.0.0/12",
  "192.168.0.0/16",
  "fc00::/7",
  "fe80::/10",
]);
