import { parseUrl } from "#engine/shared/public-urls.ts";
import type { Provider } from "./workspace-state.ts";

/** Names the endpoint that an API key belongs to: a key is of no use to any other. */
export const providerEndpointIdentity = (type: string, baseUrl: string | null): string =>
  JSON.stringify(["v1", type, normalizeEndpoint(baseUrl ?? "")]);

export const providerKeyScope = (provider: Pick<Provider, "type" | "baseUrl">): string =>
  providerEndpointIdentity(provider.type, provider.baseUrl);

export const sameBaseUrl = (one: string | null | undefined, other: string | null | undefined): boolean =>
  withoutEndSlashes(one ?? "") === withoutEndSlashes(other ?? "");

const normalizeEndpoint = (text: string): string => {
  const url = parseUrl(text.trim());
  if (!url) return withoutEndSlashes(text);
  url.hash = "";
  return withoutEndSlashes(url.href);
};

/** Looking back keeps a long row of slashes elsewhere in the text from being tried at each of them. */
const withoutEndSlashes = (text: string): string => text.trim().replace(/(?<!\/)\/+$/, "");
