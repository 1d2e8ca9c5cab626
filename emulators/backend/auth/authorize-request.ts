import { oauthClientId } from "#engine/shared/build-settings.ts";

/** What the app asks of the person in the browser. */
export interface AuthorizeRequest {
  readonly clientId: string;
  readonly redirectUri: string;
  readonly state: string;
  readonly challenge: string;
}

/** The address registered for the app. */
const redirectUri = "mossferry://auth/callback";

/**
 * The checked request; or the address that returns a faulty one to the app; or null where not even the client and its
 * address are right, so that nobody may be sent there.
 */
export const readAuthorizeRequest = (query: URLSearchParams): AuthorizeRequest | { returnTo: string } | null => {
  const { response_type, client_id, redirect_uri, ...asked } = Object.fromEntries(query);
  if (client_id !== oauthClientId || redirect_uri !== redirectUri) return null;
  const { state = "", code_challenge: challenge = "", code_challenge_method: method } = asked;
  const request = { clientId: client_id, redirectUri, state, challenge };
  if (response_type !== "code") return { returnTo: callbackUrl(request, { error: "unsupported_response_type" }) };
  if (method === "S256" && /^[\w-]{43}$/.test(challenge)) return request;
  const error_description = "A code challenge with the method S256 is needed";
  return { returnTo: callbackUrl(request, { error: "invalid_request", error_description }) };
};

/** Where the browser leaves for, back into the app. */
export const callbackUrl = (
  { redirectUri, state }: AuthorizeRequest,
  outcome: { readonly code: string } | { readonly error: string; readonly error_description?: string },
): string => `${redirectUri}?${new URLSearchParams({ ...outcome, state })}`;
