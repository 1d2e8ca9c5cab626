import { accountFailures } from "#engine/language/failures/account-failures.ts";
import { withTimeout } from "#engine/shared/async.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { type PlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";
import { isTokenOf, type SessionRecord, sessionFromTokenResponse } from "./session-record.ts";
import type { TokenTrace } from "./token-trace.ts";

/** The backend as the sign-in road sees it. */
export interface TokenBackend {
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly clientId: string;
  readonly fetch: typeof fetch;
  /** The clock in milliseconds. */
  readonly now: () => number;
}

/** A session could not be refreshed, and its old token has expired. */
export class OAuthSessionRefreshError extends Error {
  override readonly name = "OAuthSessionRefreshError";
}

/**
 * Trades a session for the next one of the same account; null when the backend has ended it. Any other outcome is an
 * `OAuthSessionRefreshError` that leaves open whether the backend has acted.
 */
export const requestNextSession = async (
  session: SessionRecord,
  backend: TokenBackend,
  trace: TokenTrace,
): Promise<SessionRecord | null> => {
  const { ok, status, body } = await postRefresh(session, backend, trace).catch((cause) => {
    throw new OAuthSessionRefreshError(failureText(accountFailures.tokenEndpointUnreachable), { cause });
  });
  if (!body) throw new OAuthSessionRefreshError(failureText(accountFailures.tokenAnswerInvalid));
  if (!ok) {
    if (isSessionEnded(status, body)) return null;
    const refusal = refusalText(body, [session.refreshToken]);
    throw new OAuthSessionRefreshError(refusal ?? `OAuth refresh failed with HTTP ${status}`);
  }
  const clientId = session.refreshMode === "oauth" ? session.clientId || backend.clientId : null;
  const next = sessionFromTokenResponse(body, backend.now(), session, clientId);
  // A proxy that mixes up two responses must not sign one account in as the other.
  if (next?.userId !== session.userId || !isTokenOf(session.userId, next.accessToken)) {
    throw new OAuthSessionRefreshError(failureText(accountFailures.tokenAnswerIncomplete));
  }
  return next;
};

const postRefresh = async (
  { refreshMode, refreshToken, clientId }: SessionRecord,
  backend: TokenBackend,
  trace: TokenTrace,
): Promise<TokenAnswer> => {
  if (refreshMode === "oauth") {
    const client_id = clientId || backend.clientId;
    if (!client_id) throw createError(accountFailures.clientIdMissing);
    return await postTokenForm(backend, { grant_type: "refresh_token", refresh_token: refreshToken, client_id }, trace);
  }
  if (!backend.apiKey) throw createError(accountFailures.anonKeyMissing);
  const headers = { accept: "application/json", "content-type": "application/json", apikey: backend.apiKey };
  const body = JSON.stringify({ refresh_token: refreshToken });
  return await post(backend, "/auth/v1/token?grant_type=refresh_token", { headers, body }, trace);
};

export interface TokenAnswer {
  readonly ok: boolean;
  readonly status: number;
  /** Null when the response broke off or is no JSON object. */
  readonly body: PlainObject | null;
}

/** Asks the OAuth token endpoint. Fails when no response comes within 30 s. */
export const postTokenForm = (
  backend: TokenBackend,
  fields: Readonly<Record<string, string>>,
  trace: TokenTrace = () => undefined,
): Promise<TokenAnswer> => {
  const headers = {
    accept: "application/json",
    "content-type": "application/x-www-form-urlencoded",
    // A project that somebody hosts themselves lets nobody in without it.
    ...(backend.apiKey && { apikey: backend.apiKey }),
  };
  return post(backend, "/auth/v1/oauth/token", { headers, body: new URLSearchParams(fields).toString() }, trace);
};

const post = (
  { baseUrl, fetch: send }: TokenBackend,
  path: string,
  init: RequestInit,
  trace: TokenTrace,
): Promise<TokenAnswer> =>
  withTimeout(async (signal) => {
    trace("auth_request_start");
    const response = await send(`${baseUrl}${path}`, { ...init, method: "POST", signal });
    trace("auth_response_headers");
    const text = await response.text().catch(() => null);
    trace("auth_response_body_ready");
    return { ok: response.ok, status: response.status, body: plainObjectFrom(text) };
  }, 30_000);

/** The two endpoints word it differently, and one of them gives a number as `code`. */
const isSessionEnded = (status: number, { error, code, error_code }: PlainObject): boolean =>
  [400, 401, 403].includes(status) && (endings.has(error) || endings.has(typeof code === "string" ? code : error_code));

const endings: ReadonlySet<unknown> = new Set([
  "invalid_grant",
  "refresh_token_not_found",
  "refresh_token_already_used",
  // The project limits how long a session lasts or how many there are, or shuts the account out.
  "session_expired",
  "session_not_found",
  "user_banned",
]);

/** Why the backend refused, in its own words, as far as they quote none of the secrets that it was sent. */
export const refusalText = (
  { error_description, msg, error }: PlainObject,
  secrets: readonly string[],
): string | null =>
  [error_description, msg, error]
    .filter((text) => typeof text === "string")
    .find((text) => text !== "" && !secrets.some((secret) => text.includes(secret))) ?? null;
