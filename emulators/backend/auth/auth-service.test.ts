/*
 * Drives the emulated backend through an in-process network, from the sign-in page over codes and
 * tokens to a data request that shows whether an access token counts. The helpers follow that
 * path: press yields the callback's parameters, exchange trades the code, refresh renews,
 * readCanvases tries the access token. The tests share one backend and one folder and depend on
 * their order, since the first expects that no account exists yet.
 */
import { createHash, randomBytes } from "node:crypto";
import { mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createNetwork, type InProcessNetwork } from "#emulators/network/in-process-network.ts";
import { backendAnonKey, gatewayBackendUrl, oauthClientId, signInStartPageUrl } from "#engine/shared/build-settings.ts";
import { createBackend, type EmulatedBackend } from "../backend-host.ts";

/**
 * Belongs to the whole run, not to one backend, so that a second start finds the data of the
 * first.
 */
const folder = mkdtempSync(join(tmpdir(), "backend-"));
let backend: EmulatedBackend;
let network: InProcessNetwork;

/**
 * Assigns both variables anew, so after a restart the helpers reach the new backend without
 * further change.
 */
const start = async (): Promise<void> => {
  backend = await createBackend({ folder });
  network = createNetwork([backend]);
};
beforeAll(start);
afterAll(async () => {
  await network.close();
  rmSync(folder, { recursive: true });
});

/**
 * 32 bytes give 43 characters, and so does the SHA-256 digest that becomes the challenge, the
 * length the authorize request must have. As the tests share this verifier, they share the
 * challenge too, and pressing "new" again on the same backend yields the same newcomer.
 */
const verifier = randomBytes(32).toString("base64url");
const redirect_uri = "mossferry://auth/callback";

/**
 * The changed fields are spread last, so they replace the valid ones.
 */
const authorizeUrl = (changed: Readonly<Record<string, string>> = {}): string =>
  `${gatewayBackendUrl}/auth/v1/oauth/authorize?${new URLSearchParams({
    response_type: "code",
    client_id: oauthClientId,
    redirect_uri,
    state: "the state",
    code_challenge: createHash("sha256").update(verifier).digest("base64url"),
    code_challenge_method: "S256",
    scope: "email profile",
    ...changed,
  })}`;

const startUrl = (authorize_url = authorizeUrl()): string =>
  `${signInStartPageUrl}?${new URLSearchParams({ lang: "en", authorize_url, mode: "sign-in" })}`;

/** Presses a button of the page; the answer is where the browser is sent. */
const press = async (account: string, page = startUrl()): Promise<URLSearchParams> => {
  const response = await network.fetch(page, { method: "POST", body: new URLSearchParams({ account }) });
  // Question marks inside the parameters are percent-encoded, so the split gives just the address
  // and its query.
  const [address, query] = (response.headers.get("location") ?? "").split("?");
  expect([response.status, address]).toEqual([303, redirect_uri]);
  return new URLSearchParams(query);
};

const ask = async (path: string, body: BodyInit, headers: HeadersInit = {}) => {
  const response = await network.fetch(`${gatewayBackendUrl}/auth/v1${path}`, { method: "POST", body, headers });
  return { status: response.status, body: await response.json() };
};
const form = (fields: Readonly<Record<string, string>>) =>
  ask("/oauth/token", new URLSearchParams({ client_id: oauthClientId, ...fields }));
/**
 * Redeeming compares the address and the verifier's digest with what the authorize request
 * carried.
 */
const exchange = (code: string, code_verifier = verifier) =>
  form({ grant_type: "authorization_code", code, redirect_uri, code_verifier });
const refresh = (refresh_token: string) => form({ grant_type: "refresh_token", refresh_token });
const refreshLegacy = (refresh_token: string) =>
  ask("/token?grant_type=refresh_token", JSON.stringify({ refresh_token }), { apikey: backendAnonKey });

/**
 * The status alone tells the outcome: 200 for an accepted token, 401 for a refused one.
 */
const readCanvases = async (token: string): Promise<number> => {
  const headers = { apikey: backendAnonKey, authorization: `Bearer ${token}` };
  return (await network.fetch(`${gatewayBackendUrl}/rest/v1/canvases?select=*`, { headers })).status;
};

test("one press signs a new person in, and the same person is offered the next time", async () => {
  const readPage = async () => await (await network.fetch(startUrl())).text();
  // This title appears only while there are no accounts, so no earlier test may create one in this
  // folder.
  expect(await readPage()).toContain("<h1>Create your account</h1>");
  const callback = await press("new");
  expect(callback.get("state")).toBe("the state");
  const code = callback.get("code") ?? "";
  const { status, body } = await exchange(code);
  expect({ status, body }).toMatchObject({ status: 200, body: { token_type: "bearer", expires_in: 3_600 } });
  // The middle part of the token holds the claims; the signature is put to the test by the data
  // request below.
  const claims = JSON.parse(Buffer.from(body.access_token.split(".")[1], "base64url").toString());
  expect(claims).toMatchObject({
    role: "authenticated",
    client_id: oauthClientId,
    email: expect.stringContaining("@"),
  });
  // An hour is 3,600,000 ms; the 100 seconds less leave room for rounding and a slow run.
  expect(claims.exp * 1_000).toBeGreaterThan(Date.now() + 3_500_000);
  expect(await readCanvases(body.access_token)).toBe(200);

  // The first exchange removed the code, so even the right verifier no longer helps.
  expect(await exchange(code)).toMatchObject({ status: 400, body: { error: "invalid_grant" } });
  const page = await readPage();
  expect(page).toContain("<h1>Choose an account</h1>");
  expect(page).toContain(claims.email);
  // The subject claim is the account's id, which is also the value of its button on the page.
  const again = await exchange((await press(claims.sub)).get("code") ?? "");
  expect(JSON.parse(atob(again.body.access_token.split(".")[1])).sub).toBe(claims.sub);
});

test("a code is worth nothing without its verifier", async () => {
  const code = (await press("new", authorizeUrl())).get("code") ?? "";
  expect(await exchange(code, "another")).toMatchObject({ status: 400, body: { error: "invalid_grant" } });
});

test("who does not want to sign in returns to the app with a refusal", async () => {
  const callback = await press("none");
  expect(Object.fromEntries(callback)).toMatchObject({ error: "access_denied", state: "the state" });
});

test("nobody is sent to an address that is not the app's", async () => {
  // The first two name a wrong address or client, the last two an authorize address that the start
  // page must not accept.
  const strange = [
    authorizeUrl({ redirect_uri: "https://example.com/" }),
    authorizeUrl({ client_id: "another" }),
    startUrl("https://example.com/auth/v1/oauth/authorize"),
    startUrl("none"),
  ];
  for (const url of strange) expect((await network.fetch(url)).status, url).toBe(400);
  // Client and address are right here, so the fault may be reported to the app instead of ending
  // on a page.
  const faulty = await network.fetch(authorizeUrl({ code_challenge_method: "plain" }));
  expect(faulty.headers.get("location")).toContain(`${redirect_uri}?error=invalid_request`);
});

test("a refresh token works once, and only in the way it was issued", async () => {
  // Sessions opened directly skip the page and the code, but by default carry the browser's client
  // id.
  const account = await backend.auth.accounts.create();
  const first = await backend.auth.openSession(account);
  const second = await refresh(first.refresh_token);
  expect(second.status).toBe(200);
  expect(await refresh(first.refresh_token)).toMatchObject({ status: 400, body: { error: "invalid_grant" } });
  // The client does not match, so renew stops before it marks the token used; that is why the next
  // line still succeeds.
  expect((await refreshLegacy(second.body.refresh_token)).body.error_code).toBe("refresh_token_not_found");
  expect((await refresh(second.body.refresh_token)).status).toBe(200);

  const legacy = await backend.auth.openSession(account, "legacy");
  const renewed = await refreshLegacy(legacy.refresh_token);
  expect(renewed).toMatchObject({ status: 200, body: { user: { id: account.id, email: account.email } } });
  expect(renewed.body.expires_at).toBeGreaterThan(Date.now() / 1_000);
  // The spent token's row is kept, hence "already used" and not "not found".
  expect(await refreshLegacy(legacy.refresh_token)).toMatchObject({
    status: 400,
    body: { code: 400, error_code: "refresh_token_already_used", msg: expect.any(String) },
  });
});

test("missing, damaged, foreign and expired tokens are turned away", async () => {
  const { auth } = backend;
  const account = await auth.accounts.create();
  const { access_token, refresh_token } = await auth.openSession(account);
  expect(await readCanvases(access_token)).toBe(200);
  // Keeps the genuine claims but has an empty signature, which fails on its length.
  const unsigned = `${btoa('{"alg":"none"}')}.${access_token.split(".")[1]}.`;
  const otherBackend = await createBackend();
  const foreign = await otherBackend.auth.openSession(await otherBackend.auth.accounts.create());
  await otherBackend.close?.();
  // The empty string leaves no bearer token to check; the others have to fail at the signature,
  // before their claims are parsed.
  for (const token of ["", "x", "a.b.c", `${access_token.slice(0, -2)}xx`, unsigned, foreign.access_token]) {
    expect(await readCanvases(token), token).toBe(401);
  }

  // Calls in the numbers given out so far. The next token's number is at least one higher, so the
  // renewed one works even within the same millisecond.
  auth.expireTokens(account);
  expect(await readCanvases(access_token)).toBe(401);
  const renewed = await refresh(refresh_token);
  expect(await readCanvases(renewed.body.access_token)).toBe(200);
  // Puts the expiry one second before the time of issue, so the token is born expired.
  auth.tokenLifeSeconds = -1;
  expect(await readCanvases((await auth.openSession(account)).access_token)).toBe(401);
  // Restored because the next test opens a session on this same backend.
  auth.tokenLifeSeconds = 3_600;
  // Calls in the access tokens and deletes the sessions, so both kinds of token fail below.
  await auth.endSessions(account);
  expect(await readCanvases(renewed.body.access_token)).toBe(401);
  expect((await refresh(renewed.body.refresh_token)).status).toBe(400);
});

test("accounts, sessions and tokens outlive a restart", async () => {
  const account = await backend.auth.accounts.create();
  const { access_token, refresh_token } = await backend.auth.openSession(account);
  await network.close();
  await start();
  // Signed before the restart, so it passes only if the signing key was read back from the folder.
  expect(await readCanvases(access_token)).toBe(200);
  expect((await refresh(refresh_token)).status).toBe(200);
  // Opening the session made this account the latest to sign in, which puts it first.
  expect((await backend.auth.accounts.list())[0]).toEqual(account);
  // The mask drops the file type bits and leaves the permissions: read and write for the owner
  // alone.
  expect(statSync(join(folder, "signing-key")).mode & 0o777).toBe(0o600);
});
