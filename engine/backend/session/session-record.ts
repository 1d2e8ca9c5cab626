import { decodeBase64Url } from "#engine/shared/bytes.ts";
import { isPlainObject, isSameData, type PlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";

/** An account signed in on this device. */
export interface SessionRecord {
  readonly accessToken: string;
  /** Works once: the backend exchanges it for the next session. */
  readonly refreshToken: string;
  readonly tokenType: string;
  /** When the access token expires, in milliseconds. */
  readonly expiresAt: number;
  readonly userId: string;
  readonly email: string | null;
  /** "supabase" for sessions of early versions of the app, which another endpoint refreshes. */
  readonly refreshMode: "oauth" | "supabase";
  /** The OAuth client that the session was issued to. */
  readonly clientId: string | null;
}

const sessionRecordVersion = 1;

/** A token that expires within this time is refreshed first. */
export const refreshLeewayMs = 60_000;

/** The session in a stored text: in our form, or in one of earlier versions of the app. Null for anything incomplete. */
export const parseStoredSession = (text: string | null): SessionRecord | null => {
  const stored = plainObjectFrom(text);
  if (!stored) return null;
  const accessToken = stored.access_token ?? stored.accessToken;
  const refreshToken = stored.refresh_token ?? stored.refreshToken;
  if (!isFilled(accessToken) || !isFilled(refreshToken)) return null;

  const claims = claimsOf(accessToken);
  const user = userOf(stored);
  const userId = stored.user_id ?? stored.userId ?? user.id ?? claims.sub;
  const email = stored.email ?? user.email ?? claims.email ?? null;
  const expiresAt =
    finiteNumber(stored.expires_at_ms) ?? epochTime(stored.expires_at ?? stored.expiresAt) ?? epochTime(claims.exp);
  if (!isFilled(userId) || !isTextOrNull(email) || expiresAt === null) return null;

  const clientId = firstFilled(stored.client_id, claims.client_id);
  const isOAuth = stored.refresh_mode === "oauth" || (stored.refresh_mode !== "supabase" && clientId !== null);
  return {
    accessToken,
    refreshToken,
    tokenType: firstFilled(stored.token_type ?? stored.tokenType) ?? "bearer",
    expiresAt,
    userId,
    email,
    refreshMode: isOAuth ? "oauth" : "supabase",
    clientId,
  };
};

/**
 * The session in a token endpoint's response. What the response lacks comes from the previous session, which must be of the
 * same account. A session that is bound to an OAuth client is refreshed as one.
 */
export const sessionFromTokenResponse = (
  body: PlainObject,
  now: number,
  previous: SessionRecord | null,
  boundClientId: string | null,
): SessionRecord | null => {
  const accessToken = body.access_token;
  const refreshToken = firstFilled(body.refresh_token, previous?.refreshToken);
  if (!isFilled(accessToken) || !refreshToken) return null;

  const claims = claimsOf(accessToken);
  const userId = userIdOfTokenResponse(body) ?? previous?.userId;
  const email = body.email ?? userOf(body).email ?? claims.email ?? previous?.email ?? null;
  const expiresAt = expiryOfTokenResponse(body, now) ?? epochTime(claims.exp);
  if (!isFilled(userId) || !isTextOrNull(email) || expiresAt === null) return null;

  const ownClientId = firstFilled(claims.client_id);
  return {
    accessToken,
    refreshToken,
    tokenType: firstFilled(body.token_type, previous?.tokenType) ?? "bearer",
    expiresAt,
    userId,
    email,
    refreshMode: boundClientId ? "oauth" : (previous?.refreshMode ?? (ownClientId ? "oauth" : "supabase")),
    clientId: boundClientId ?? previous?.clientId ?? ownClientId,
  };
};

const expiryOfTokenResponse = (body: PlainObject, now: number): number | null => {
  const stated = finiteNumber(body.expires_at_ms) ?? epochTime(body.expires_at);
  // By a phone's clock that is ahead, the backend's time would make every new token due at once.
  if (stated !== null && stated > now + refreshLeewayMs) return stated;
  const lifeSeconds = finiteNumber(body.expires_in) ?? 0;
  return lifeSeconds > 0 ? finiteNumber(now + lifeSeconds * 1_000) : stated;
};

/** Whom a token endpoint's response is about, as far as it says so itself. */
export const userIdOfTokenResponse = (body: PlainObject): unknown =>
  body.user_id ?? userOf(body).id ?? claimsOf(body.access_token).sub;

export const serializeSession = (session: SessionRecord): string =>
  JSON.stringify({
    version: sessionRecordVersion,
    access_token: session.accessToken,
    refresh_token: session.refreshToken,
    token_type: session.tokenType,
    expires_at_ms: session.expiresAt,
    user_id: session.userId,
    email: session.email,
    refresh_mode: session.refreshMode,
    client_id: session.clientId,
  });

/** Whether a stored text has the form that is written today. */
export const isCurrentSessionRecord = (text: string | null): boolean =>
  plainObjectFrom(text)?.version === sessionRecordVersion;

export const sameSession = (first: SessionRecord | null, second: SessionRecord | null): boolean =>
  first !== null && isSameData(first, second);

/** False when the token says that it belongs to somebody else. */
export const isTokenOf = (userId: string, accessToken: string): boolean =>
  (claimsOf(accessToken).sub ?? userId) === userId;

/** What a token says about itself, unverified: the backend alone can tell whether it is true. */
export const decodeJwtPayload = (token: string): PlainObject | null => {
  try {
    return plainObjectFrom(new TextDecoder().decode(decodeBase64Url(token.split(".")[1] ?? "")));
  } catch {
    return null;
  }
};

const claimsOf = (token: unknown): PlainObject => (typeof token === "string" && decodeJwtPayload(token)) || {};

const userOf = ({ user }: PlainObject): PlainObject => (isPlainObject(user) ? user : {});

const isFilled = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";

const firstFilled = (...values: readonly unknown[]): string | null => values.find(isFilled) ?? null;

const isTextOrNull = (value: unknown): value is string | null => value === null || typeof value === "string";

const finiteNumber = (value: unknown): number | null => {
  const number = typeof value === "number" || typeof value === "string" ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : null;
};

/** Milliseconds since the epoch of a time given in these or in seconds. */
const epochTime = (value: unknown): number | null => {
  const time = finiteNumber(value);
  if (time === null || time <= 0) return null;
  return time >= 1_000_000_000_000 ? time : time * 1_000;
};
