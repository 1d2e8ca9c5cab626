import { ownPaths } from "../bridge/own-paths.ts";

/** Two names for each place in the emulated network: the one the app knows, and the one a browser can reach. */
export interface NetworkAddresses {
  toNetwork(address: string): string;
  toApp(address: string): string;
}

/**
 * A browser opens six connections to a host and lets the rest wait, so that a few streams would hold up everything. All
 * names below "localhost" lead to this machine: requests take turns among these.
 */
const hostNames = 16;

/** `routes` leads origins to addresses at "localhost"; `page` is the phone's own origin. */
export const createNetworkAddresses = (
  routes: Readonly<Record<string, string>>,
  page: string,
  spreads = true,
): NetworkAddresses => {
  let turn = 0;
  const spread = (address: string): string => {
    if (!spreads) return address;
    turn = (turn + 1) % hostNames;
    return address.replace("//localhost", `//via${turn}.localhost`);
  };
  return {
    toNetwork: (address) => {
      if (!URL.canParse(address, page)) return address;
      const { origin, protocol, pathname, search } = new URL(address, page);
      if (origin === page && pathname === ownPaths.nativeHttp) return spread(page) + pathname + search;
      const isSocket = protocol.startsWith("ws");
      const route = routes[isSocket ? origin.replace("ws", "http") : origin];
      if (!route) return address;
      return spread(isSocket ? route.replace("http", "ws") : route) + pathname + search;
    },
    toApp: (address) => {
      const plain = address.replace(/^(http|ws):\/\/via\d+\.localhost/, "$1://localhost");
      const asHttp = plain.replace(/^ws/, "http");
      const known = Object.entries(routes).find(([, route]) => asHttp.startsWith(`${route}/`));
      if (!known) return plain;
      const [origin, route] = known;
      return (asHttp === plain ? origin : origin.replace("http", "ws")) + asHttp.slice(route.length);
    },
  };
};
