import { directBackendUrl, gatewayBackendUrl } from "#engine/shared/build-settings.ts";

/**
 * The base addresses under which the backend can be reached, the given one first. An address of another backend, such
 * as the placeholder of an app that works offline, is its only route.
 */
export const backendRoutes = (baseUrl: string, relayUrl = ""): readonly string[] => {
  const base = withoutSlash(baseUrl);
  const known = [gatewayBackendUrl, directBackendUrl].map(withoutSlash);
  if (!known.includes(base)) return [base];
  return [...new Set([base, ...known, ...(relayUrl ? [checkedRelay(relayUrl)] : [])])];
};

/** What follows the base in an address, from its slash on and without the query; null outside the base. */
export const pathBelow = (baseUrl: string, { origin, pathname }: URL): string | null => {
  const base = new URL(baseUrl);
  const basePath = withoutSlash(base.pathname);
  return origin === base.origin && pathname.startsWith(`${basePath}/`) ? pathname.slice(basePath.length) : null;
};

export const withoutSlash = (url: string): string => url.replace(/\/+$/, "");

const checkedRelay = (relayUrl: string): string => {
  const { protocol, username, password, search, hash, pathname } = new URL(relayUrl);
  if (protocol !== "https:" || username || password || search || hash || withoutSlash(pathname) !== "/supabase") {
    throw new Error("Remote relay must be an HTTPS /supabase URL");
  }
  return withoutSlash(relayUrl);
};
