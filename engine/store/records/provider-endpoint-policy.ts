/*
 * Decides whether a provider's address may be used, and throws the failure text when not. Ollama
 * has its own path, as it may use plain HTTP on the local network; other types need HTTPS whenever
 * an address is given.
 */
import { providerFailures } from "#engine/language/failures/provider-failures.ts";
import { failureText } from "#engine/shared/failures.ts";
import { ipv4Numbers, parseUrl } from "#engine/shared/public-urls.ts";

/**
 * Fails unless the phone may talk to the provider: over HTTPS, or, without a key, to an Ollama server on the local
 * network. A key never travels in the clear.
 */
export const checkProviderEndpoint = (type: string, baseUrl: string | null, sendsKey: boolean): void => {
  // The key matters only for Ollama: no other type gets past without HTTPS.
  const problem = type === "ollama" ? ollamaProblem(baseUrl, sendsKey) : endpointProblem(type, baseUrl);
  if (problem) throw new Error(problem);
};

/**
 * On the phone these names mean the phone itself. `URL.hostname` keeps the brackets of IPv6, hence
 * both spellings of ::1.
 */
const isLocalhost = (host: string): boolean =>
  /^(?:localhost|.*\.localhost|0\.0\.0\.0|::1|\[::1\]|127\..*)$/.test(host.toLowerCase());

/** Addresses and names that only the local network knows. */
export const isPrivateNetworkHost = (host: string): boolean => {
  const name = host.toLowerCase().replace(/^\[|\]$/g, "");
  // Unique local (fc00::/7) and link-local (fe80::/10) addresses.
  if (name.includes(":")) return /^(?:f[cd]|fe[89ab])/.test(name);
  // A name without a dot, such as "studio", cannot be a public domain.
  if (name.endsWith(".local") || !name.includes(".")) return true;
  return isPrivateAddress(ipv4Numbers(name));
};

/**
 * Missing numbers become 0, which matches no range.
 */
const isPrivateAddress = ([a = 0, b = 0]: readonly number[]): boolean =>
  a === 10 ||
  (a === 172 && b >= 16 && b <= 31) ||
  (a === 192 && b === 168) ||
  (a === 169 && b === 254) ||
  (a === 100 && b >= 64 && b <= 127);

const ollamaProblem = (baseUrl: string | null, sendsKey: boolean): string | null => {
  if (!baseUrl) return failureText(providerFailures.ollamaAddressMissing);
  const url = parseUrl(baseUrl);
  if (!url) return failureText(providerFailures.ollamaAddressInvalid);
  if (url.protocol !== "http:" && url.protocol !== "https:") return failureText(providerFailures.ollamaProtocol);
  if (isLocalhost(url.hostname)) {
    return failureText(providerFailures.ollamaAddressLocal);
  }
  if (url.protocol === "https:") return null;
  if (!isPrivateNetworkHost(url.hostname)) return failureText(providerFailures.ollamaAddressPublic);
  return sendsKey ? failureText(providerFailures.ollamaKeyInsecure) : null;
};

const endpointProblem = (type: string, baseUrl: string | null): string | null => {
  // Without an address, only "openai-compatible" fails.
  if (!baseUrl) return type === "openai-compatible" ? failureText(providerFailures.addressMissing) : null;
  const url = parseUrl(baseUrl);
  if (!url) return failureText(providerFailures.addressInvalid);
  return url.protocol === "https:" ? null : failureText(providerFailures.addressInsecure);
};
