/*
 * Checks how session records are built from two sources: text kept in storage, and a token
 * endpoint's answer merged with the session before it. Both paths read the access token's claims
 * as a fallback, so plain tokens such as "a" leave the other fields to decide. Incomplete input
 * has to give null, not throw.
 */
import { expect, test } from "vitest";
import { base64Url } from "#engine/shared/bytes.ts";
import { parseStoredSession, serializeSession, sessionFromTokenResponse } from "./session-record.ts";

/**
 * Only the middle part is ever decoded and no signature is checked, so the outer parts can be any
 * text. Encoding to UTF-8 first keeps the non-ASCII e-mail intact.
 */
const tokenWith = (claims: object): string =>
  `header.${base64Url(new TextEncoder().encode(JSON.stringify(claims)))}.signature`;

const tokens = { access_token: "a", refresh_token: "r" };
const session = {
  accessToken: "a",
  refreshToken: "r",
  tokenType: "bearer",
  expiresAt: 1_900_000_000_000,
  userId: "ada",
  email: null,
  refreshMode: "supabase",
  clientId: null,
} as const;
/**
 * Times below 1_000_000_000_000 count as seconds, so this exp becomes 1_900_000_000_000, the
 * expiresAt of the session above.
 */
const own = tokenWith({ sub: "ada", email: "ada@例.com", exp: 1_900_000_000, client_id: "app" });

test.each([
  ["its own form", serializeSession({ ...session, email: "a@b.c" }), { ...session, email: "a@b.c" }],
  ["the client library's form", { ...tokens, expires_at: 1_900_000_000, user: { id: "ada", email: null } }, session],
  ["milliseconds", { ...tokens, expires_at: 1_900_000_000_000, user_id: "ada" }, session],
  ["camel case", { accessToken: "a", refreshToken: "r", expiresAt: "1900000000", userId: "ada" }, session],
  [
    "the token's claims",
    { access_token: own, refresh_token: "r" },
    { ...session, accessToken: own, email: "ada@例.com", refreshMode: "oauth", clientId: "app" },
  ],
  ["no user", { ...tokens, expires_at: 1_900_000_000 }, null],
  ["no end", { ...tokens, user_id: "ada" }, null],
  ["an e-mail that is no text", { ...tokens, expires_at: 1_900_000_000, user_id: "ada", email: 5 }, null],
  ["a blank token", { ...tokens, access_token: " ", expires_at: 1_900_000_000, user_id: "ada" }, null],
  ["no JSON", "sk-1", null],
  ["nothing", null, null],
])("reads a stored session with %s", (_, stored, expected) => {
  // Stringifying these too would turn sk-1 into valid JSON and null into the text "null".
  const text = stored === null || typeof stored === "string" ? stored : JSON.stringify(stored);
  expect(parseStoredSession(text)).toEqual(expected);
});

test("an answer of the token endpoint is completed by the session before it", () => {
  const previous = { ...session, email: "a@b.c", tokenType: "Bearer", clientId: "old" };
  const answer = { access_token: "b", expires_in: 3_600 };
  // 1_000 + 3_600 * 1_000 = 3_601_000.
  const next = { ...previous, accessToken: "b", expiresAt: 3_601_000 };
  expect(sessionFromTokenResponse(answer, 1_000, previous, null)).toEqual(next);
  expect(sessionFromTokenResponse(answer, 1_000, previous, "app")).toEqual({
    ...next,
    refreshMode: "oauth",
    clientId: "app",
  });
  // With no predecessor, nothing supplies the missing refresh token.
  expect(sessionFromTokenResponse({ ...answer, user_id: "ada" }, 1_000, null, null)).toBeNull();
  // An end that JSON cannot hold would spoil the stored list of all accounts.
  expect(sessionFromTokenResponse({ ...answer, expires_in: 1e306 }, 1_000, previous, null)).toBeNull();
});
