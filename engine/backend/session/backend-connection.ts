import { writeSyncDiagnostic } from "#engine/platform/diagnostics.ts";
import type { Platform } from "#engine/platform/platform.ts";
import {
  backendAnonKey,
  backendBaseUrl,
  oauthClientId,
  offlineBackendKey,
  offlineBackendUrl,
  regionalRelayUrl,
} from "#engine/shared/build-settings.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { type BackendClient, createBackendClient } from "../http/backend-client.ts";
import { createBackendFetch, createTokenFailoverFetch } from "../http/backend-fetch.ts";
import { backendRoutes, withoutSlash } from "../http/backend-routes.ts";
import { createNativeFetchAdapter } from "../http/native-fetch-adapter.ts";
import { fetchWithRequestDiagnostics } from "../http/request-diagnostics.ts";
import { fetchWithTokenRefresh } from "../http/token-refresh-fetch.ts";
import { assertMobileBackendConfig } from "./config-check.ts";
import type { AccountTokens } from "./session-manager.ts";
import type { TokenBackend } from "./token-request.ts";

/** How this build reaches the hosted backend. */
export interface BackendConnection {
  /** Why it cannot: then all requests go to a placeholder that no host serves. */
  readonly configurationError: string | null;
  readonly tokenBackend: TokenBackend;
  /** A client with these tokens. Its requests also obey the signal that is handed out when each begins. */
  openClient(tokens: AccountTokens, signal?: () => AbortSignal): BackendClient;
}

/** `send` is the fetch below all layers. */
export const connectToBackend = (platform: Platform, now: () => number, send?: typeof fetch): BackendConnection => {
  const configurationError = findConfigurationError();
  const [url, apiKey, relayUrl] = configurationError
    ? [offlineBackendUrl, offlineBackendKey, ""]
    : [backendBaseUrl, backendAnonKey, regionalRelayUrl];
  const baseUrl = withoutSlash(url);
  const tracedFetch = fetchWithRequestDiagnostics(createNativeFetchAdapter(baseUrl, platform, send), (trace) =>
    writeSyncDiagnostic(platform, trace),
  );
  const layer = { baseUrl, apiKey, send: tracedFetch, now };
  const backendFetch = createBackendFetch({ ...layer, relayUrl });
  return {
    configurationError,
    tokenBackend: { baseUrl, apiKey, clientId: oauthClientId, fetch: createTokenFailoverFetch(layer), now },
    openClient: (tokens, signal) =>
      createBackendClient({
        url: baseUrl,
        apiKey,
        accessToken: tokens.accessToken,
        fetch: fetchWithTokenRefresh(tokens, backendFetch),
        signal,
      }),
  };
};

const findConfigurationError = (): string | null => {
  try {
    assertMobileBackendConfig();
    // Fails for a relay that must not get anybody's data.
    backendRoutes(backendBaseUrl, regionalRelayUrl);
    return null;
  } catch (error) {
    return messageOf(error);
  }
};
