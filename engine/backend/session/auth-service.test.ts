/*
 * Runs the account service against an emulated backend and network, on a phone with emulated
 * secure storage. The helpers build on each other: one opens a phone, one starts a service on it,
 * one walks through the browser to get the link back, and one completes a sign-in with that link.
 * Starting a second service on the same phone plays an app restart, since the two share the
 * phone's storage but no memory. Backend and network live for the whole run, so accounts pile up
 * from test to test, while faults and diagnostics start afresh.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import { createNetwork, type InProcessNetwork } from "#emulators/network/in-process-network.ts";
import { openTestSecureStore } from "#emulators/phone/testing/open-secure-store.ts";
import { createBrowserPlatform } from "#engine/platform/browser-platform.ts";
import type { Platform } from "#engine/platform/platform.ts";
import { AuthService } from "./auth-service.ts";
import type { BrowserLoginRequest } from "./browser-login.ts";

let backend: EmulatedBackend;
let network: InProcessNetwork;
let diagnostics: string[];
beforeAll(async () => {
  backend = await createBackend();
  network = createNetwork([backend]);
});
afterAll(() => network.close());
beforeEach(() => {
  // With only Date faked, the clock stands still until a test moves it, while real timers keep the
  // rest going.
  vi.useFakeTimers({ toFake: ["Date"] });
  network.faults.clear();
  diagnostics = [];
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

const openPhone = (): Platform => ({
  ...createBrowserPlatform(),
  native: true,
  secureStore: openTestSecureStore(),
  // Looks the variable up at each call, so messages land in the array of the running test.
  writeDiagnostic: (message) => diagnostics.push(message),
});

/**
 * The access check is replaced by one that passes, so a test that cares about it has to bring its
 * own.
 */
const start = (phone: Platform): Promise<AuthService> =>
  AuthService.create(phone, { fetch: network.fetch, checkAccess: async () => undefined });

/** Goes to the browser, chooses an account there and brings the link back. */
const visitBrowser = async (auth: AuthService, account = "new", request?: BrowserLoginRequest): Promise<string> => {
  // The redirect is not followed: its location header is the link that the phone would hand to the
  // app.
  const { url = "" } = await auth.beginBrowserLogin(request);
  const answer = await network.fetch(url, { method: "POST", body: new URLSearchParams({ account }) });
  return answer.headers.get("location") ?? "";
};

/**
 * Checks that the sign-in worked and returns the id of the account, which is now the active one.
 */
const signIn = async (auth: AuthService): Promise<string> => {
  expect(await auth.handleBrowserLoginCallback(await visitBrowser(auth))).toMatchObject({ ok: true });
  return (await auth.sessionUserId()) ?? "";
};

/**
 * What the token methods throw when they end up without a token.
 */
const refused = "使用内置模型前请先登录 Mossferry 账号";

test("signs in through the browser, although the phone closes the app meanwhile", async () => {
  const phone = openPhone();
  const before = await start(phone);
  expect(await before.status()).toEqual({
    loggedIn: false,
    email: null,
    sessionRecoveryPending: false,
    loginPending: false,
    browserLoginAvailable: true,
    localDataBindingConfirmationRequired: false,
  });
  // The link belongs to a login begun by the first service but is completed by the second, so
  // everything needed for the exchange, with the language and the ownership answer, has to come
  // from the phone's storage.
  const link = await visitBrowser(before, "new", { language: "en", confirmLocalDataOwnership: true });
  const auth = await start(phone);
  expect(await auth.status()).toMatchObject({ loggedIn: false, loginPending: true });
  const result = { ok: true, message: "Signed in successfully." };
  expect(await auth.handleBrowserLoginCallback(link)).toEqual({ ...result, confirmLocalDataOwnership: true });
  // The recorded result holds only ok and message, hence no ownership field here; the first call
  // empties it, so the second gets null.
  expect([auth.consumeAuthResult(), auth.consumeAuthResult()]).toEqual([result, null]);
  // The backend is shared, so the first account listed is this one only while no earlier test has
  // signed anybody in.
  const [person] = await backend.auth.accounts.list();
  expect(await auth.status()).toMatchObject({ loggedIn: true, email: person?.email, loginPending: false });
  expect(backend.auth.callerOf(await auth.accessToken())).toMatchObject({ userId: person?.id });
  expect(await auth.client.from("canvases").select("id")).toMatchObject({ status: 200, data: [] });

  // The same link may be delivered twice.
  expect(await auth.handleBrowserLoginCallback(link)).toMatchObject({ ok: false });
  // The refused second delivery must not disturb the session that the first one opened.
  expect(await auth.status()).toMatchObject({ loggedIn: true });

  const token = await auth.accessToken();
  // Both secrets are taken from the form body of the token request that the network recorded.
  const [code, verifier] = ["code", "code_verifier"].map((field) =>
    new URLSearchParams(network.faults.received({ path: "/oauth/token" })[0]?.body).get(field),
  );
  for (const secret of [token, code, verifier]) expect(diagnostics.join()).not.toContain(secret);
  // Shows that the exchange was traced at all; otherwise an empty log would pass the check above.
  expect(diagnostics.join()).toContain("/auth/v1/oauth/token");
});

test("the start page gets what the browser needs, and no more", async () => {
  const auth = await start(openPhone());
  const { url = "" } = await auth.beginBrowserLogin({ mode: "add-account" });
  const { authorize_url = "", ...rest } = Object.fromEntries(new URL(url).searchParams);
  // Compares the complete set of parameters, so an additional one fails the test. Without a
  // language in the request it is zh-CN.
  expect(rest).toEqual({ lang: "zh-CN", mode: "add-account" });
  // The code verifier must not appear here, only its challenge: a SHA-256 hash has 32 bytes, which
  // make 43 base64url characters without padding.
  expect(Object.fromEntries(new URL(authorize_url).searchParams)).toEqual({
    response_type: "code",
    client_id: expect.any(String),
    redirect_uri: "mossferry://auth/callback",
    state: expect.stringMatching(/^[\w-]{32}$/),
    code_challenge: expect.stringMatching(/^[\w-]{43}$/),
    code_challenge_method: "S256",
    scope: "email profile",
  });
});

// Each row pairs the expected message with a way to spoil the sign-in. A returned string replaces
// the link; otherwise the link stays as it is and the clock or the network has been changed
// instead. Moving the clock by 600,000 ms, which is ten minutes, is enough for a login to expire.
test.each<[string, (link: string) => unknown]>([
  ["Invalid sign-in callback.", () => "no link"],
  ["This sign-in link does not match the current app.", (link) => link.replace("/callback", "/callback/")],
  ["This sign-in link does not match the current app.", (link) => link.replace("//auth", "//other")],
  [
    "This sign-in request has expired. Return to the app and sign in again.",
    () => void vi.setSystemTime(Date.now() + 600_000),
  ],
  [
    "Sign-in security verification failed. Return to the app and try again.",
    (link) => link.replace("state=", "state=x"),
  ],
  ["Sign-in was not completed: access_denied", (link) => link.replace("code=", "error=access_denied&code=")],
  ["The sign-in callback is missing its one-time authorization code.", (link) => link.replace("code=", "code=&old=")],
  [
    "Unable to reach the sign-in service. Check your network and try again.",
    () => network.faults.add({ match: { path: "/oauth/token" }, drop: "before" }),
  ],
  [
    "Authorization code exchange failed: invalid_grant",
    () =>
      network.faults.add({
        match: { path: "/oauth/token" },
        response: { status: 400, body: { error: "invalid_grant" } },
      }),
  ],
  [
    "Authorization code exchange failed: invalid_request",
    (link) => {
      // The description repeats the one-time code, yet the expected message ends with the bare
      // error name, so the code does not reach the interface.
      const error_description = `Unknown code ${new URL(link).searchParams.get("code")}`;
      const body = { error: "invalid_request", error_description };
      network.faults.add({ match: { path: "/oauth/token" }, response: { status: 400, body } });
    },
  ],
  [
    "Authorization code exchange failed: 502",
    () => network.faults.add({ match: { path: "/oauth/token" }, response: { status: 502 } }),
  ],
  [
    "Unable to save sign-in credentials: OAuth token response is incomplete. Try again.",
    () =>
      network.faults.add({
        match: { path: "/oauth/token" },
        response: { status: 200, body: { access_token: "a", refresh_token: "r" } },
      }),
  ],
])("a sign-in ends with: %s", async (message, spoil) => {
  const auth = await start(openPhone());
  const link = await visitBrowser(auth, "new", { language: "en" });
  const spoiled = spoil(link);
  // Rows that only change the clock or add a fault return no string and go on with the genuine
  // link.
  const result = await auth.handleBrowserLoginCallback(typeof spoiled === "string" ? spoiled : link);
  expect(result).toEqual({ ok: false, message, confirmLocalDataOwnership: false });
  expect(await auth.status()).toMatchObject({ loggedIn: false, loginPending: false });
  network.faults.clear();
  // The genuine link now fails although the network is whole again: one failed callback uses up
  // the pending login, even when the text was no link at all. The answer is Chinese although this
  // login had asked for English.
  expect(await auth.handleBrowserLoginCallback(link)).toMatchObject({
    message: "登录请求已经失效，请回到应用重新登录",
  });
});

test("an exchange that stalls is given up after 30 s", async () => {
  const auth = await start(openPhone());
  const link = await visitBrowser(auth, "new", { language: "en" });
  // Switched on only after the visit to the browser, so that the steps before it run on real
  // timers.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // An hour's delay is far beyond the limit, so what ends the wait is the app's own timer and not
  // an answer.
  network.faults.add({ match: { path: "/oauth/token" }, delayMs: 3_600_000 });
  const ended = vi.fn();
  // Not awaited, because it cannot settle before the test moves the clock.
  void auth.handleBrowserLoginCallback(link).then(ended);
  // One millisecond short of the limit nothing may have ended; the next one makes it 30,000.
  await vi.advanceTimersByTimeAsync(29_999);
  expect(ended).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(ended.mock.lastCall).toMatchObject([{ message: expect.stringMatching(/^Unable to reach the sign-in/) }]);
});

test("after a sign-out only the other accounts go on, until somebody signs in or switches", async () => {
  const phone = openPhone();
  const auth = await start(phone);
  const first = await signIn(auth);
  // The second sign-in becomes the active account and the first stays stored, so the sign-out
  // below removes the second.
  const second = await signIn(auth);
  await auth.signOut();
  expect(await auth.status()).toMatchObject({ loggedIn: false, email: null });
  expect([await auth.sessionUserId(), await auth.userId()]).toEqual([null, null]);
  await expect(auth.accessToken()).rejects.toThrow(refused);
  await expect(auth.accountAccessToken(second)).rejects.toThrow(refused);
  // Asking for a named account passes by the block that a sign-out sets, so the remaining account
  // can still work in the background.
  expect(backend.auth.callerOf(await auth.accountAccessToken(first))).toMatchObject({ userId: first });
  await auth.switchAccount(first);
  expect(await auth.sessionUserId()).toBe(first);
  // The list must have exactly this one entry, so the second account is gone from the phone.
  expect(await auth.accounts()).toMatchObject([{ userId: first, active: true }]);
  // A fresh service finds the same account, so the switch was stored and not just remembered.
  expect(await (await start(phone)).sessionUserId()).toBe(first);
});

test("a phone that does not forget refuses the sign-out", async () => {
  const phone = openPhone();
  const auth = await start(phone);
  const userId = await signIn(auth);
  // The removal reports success but deletes nothing. The sign-out tries the storage out before it
  // clears the session, so it fails while the session is still whole.
  vi.spyOn(phone.secureStore, "removeItem").mockResolvedValue(undefined);
  await expect(auth.signOut()).rejects.toThrow("Android 安全存储未能清除登出校验数据");
  // By default a failed sign-out lifts its block again, and the user is signed in as before.
  expect(await auth.sessionUserId()).toBe(userId);
  await expect(auth.signOut({ keepBlockedOnFailure: true })).rejects.toThrow();
  // With the option the block stays: nobody counts as signed in, although the session is still
  // stored.
  expect(await auth.sessionUserId()).toBeNull();
});

test("asking for the status reads the storage only until the session is known", async () => {
  const phone = openPhone();
  await signIn(await start(phone));
  // Reads are retried after pauses, which the helper below skips by moving the faked timer.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const withRetries = async <Result>(work: Promise<Result>): Promise<Result> => {
    // The work may reject while the clock is being moved, before anybody awaits it; this handler
    // keeps that from counting as an unhandled rejection.
    work.catch(() => undefined);
    await vi.advanceTimersByTimeAsync(1_000);
    return await work;
  };
  const read = vi.spyOn(phone.secureStore, "getItem").mockRejectedValue(new Error("The keychain is locked"));
  // The start resolves in spite of the failing reads and leaves the trouble as a result to be
  // consumed.
  const auth = await withRetries(start(phone));
  expect(auth.consumeAuthResult()?.message).toBe(
    "账号会话暂时无法恢复：The keychain is locked；登录凭据已保留，将自动重试",
  );
  const trouble = { sessionRecoveryPending: true, sessionRecoveryFailure: "storage" };
  expect(await withRetries(auth.status())).toMatchObject(trouble);
  // The status reports the trouble as data, whereas this method rejects, so a caller can tell an
  // unreadable session from a signed-out one.
  await expect(withRetries(auth.sessionUserId())).rejects.toThrow("The keychain is locked");
  read.mockRestore();
  // Asking for the status tries the session again, so it recovers without a restart.
  expect(await auth.status()).toMatchObject({ loggedIn: true, sessionRecoveryPending: false });
  // The spies are set once the session is settled; from then on neither the status nor a return to
  // the foreground may touch the storage.
  const calls = (["getItem", "setItem", "removeItem"] as const).map((name) => vi.spyOn(phone.secureStore, name));
  await auth.status();
  await auth.setAppActive(true);
  expect(calls.flatMap((call) => call.mock.calls)).toEqual([]);
});

test("an app that was started behind an iPhone's lock finds its account once the phone is unlocked", async () => {
  const phone = openPhone();
  await signIn(await start(phone));
  // Here the storage does not fail but answers as if it were empty, so the service sees a
  // signed-out phone and no error to retry.
  const read = vi.spyOn(phone.secureStore, "getItem").mockResolvedValue(null);
  const auth = await start(phone);
  expect(await auth.status()).toMatchObject({ loggedIn: false });
  read.mockRestore();
  // Coming to the foreground makes the service look again, although its start had ended without an
  // error.
  await auth.setAppActive(true);
  expect(await auth.status()).toMatchObject({ loggedIn: true });
});

test("a client for one account keeps to it while another is active, and renews its tokens", async () => {
  const auth = await start(openPhone());
  const first = await signIn(auth);
  const stop = new AbortController();
  const client = auth.createSyncClient(
    () => stop.signal,
    () => first,
  );
  // Another account becomes active, while the client above stays bound to the first by its id.
  await signIn(auth);
  backend.auth.expireTokens({ id: first });
  const canvas = { id: "c1", title: "Tides", created_at: 1, updated_at: 1 };
  // Succeeds only if the client has renewed the tokens of its own account after the backend
  // expired them.
  expect(await client.from("canvases").insert(canvas)).toMatchObject({ status: 201 });
  expect((await client.from("canvases").select("user_id")).data).toEqual([{ user_id: first }]);
  // The active account sees no rows, so the insert did not go out under its name.
  expect((await auth.client.from("canvases").select("user_id")).data).toEqual([]);
  stop.abort(new Error("Paused"));
  // An aborted request resolves with status 0 and an error instead of rejecting.
  expect(await client.from("canvases").select("id")).toMatchObject({ status: 0, error: { message: "Error: Paused" } });
});

// An hour's jump of the clock makes the token due before sending; expiring it at the backend lets
// the request be refused first. Both lead to a refresh.
test.each([
  ["because it is due", () => void vi.setSystemTime(Date.now() + 3_600_000)],
  ["because it was refused", (id: string) => backend.auth.expireTokens({ id })],
])("a request that waits for a new token %s stops when told, and the refresh goes on", async (_, spoil) => {
  const auth = await start(openPhone());
  const userId = await signIn(auth);
  const stop = new AbortController();
  const stall = Promise.withResolvers<void>();
  // Runs when the refresh reaches the network: it aborts the waiting request at that moment and
  // holds the refresh back until the test releases it.
  const before = () => {
    stop.abort(new Error("Paused"));
    return stall.promise;
  };
  network.faults.add({ match: { path: "/oauth/token" }, times: 1, before });
  spoil(userId);
  const rows = auth.createSyncClient(() => stop.signal).from("canvases");
  // Resolves while the refresh is still held, so the request does not wait for it.
  expect(await rows.select("id")).toMatchObject({ status: 0, error: { message: "Error: Paused" } });
  stall.resolve();
  // The abort belonged to one client; the refresh it shared still serves the active account's
  // other requests.
  expect(await auth.client.from("canvases").select("id")).toMatchObject({ status: 200 });
});

test("a version that must be updated learns it from the status, and a plain browser cannot sign in", async () => {
  const checkAccess = vi.fn(() => Promise.reject(new Error("UPGRADE_REQUIRED")));
  const platform = createBrowserPlatform();
  // The creation succeeds with a failing access check, because the check is made when the status
  // is asked for.
  const auth = await AuthService.create(platform, { fetch: network.fetch, checkAccess });
  await expect(auth.status()).rejects.toThrow("UPGRADE_REQUIRED");
  checkAccess.mockImplementation(async () => undefined as never);
  expect(await auth.status()).toMatchObject({ browserLoginAvailable: false });
  expect(await auth.beginBrowserLogin()).toEqual({ ok: false, message: "网页登录需要在安装后的移动应用中使用" });
  // A refused login leaves nothing behind in the storage.
  expect(await platform.secureStore.keys()).toEqual([]);
});

test.each([
  ["MOSSFERRY_GATEWAY_URL", "http://gateway.mossferry.test/supabase", "移动端云同步只允许使用 HTTPS Supabase 地址"],
  ["MOSSFERRY_RELAY_URL", "http://relay.mossferry.test", "Remote relay must be an HTTPS /supabase URL"],
])("a build with an unfit %s works offline", async (name, value, reason) => {
  vi.stubEnv(name, value);
  // Makes the import below load the modules anew, with the stubbed variable already in place.
  vi.resetModules();
  const { AuthService: Built } = await import("./auth-service.ts");
  const send = vi.fn(network.fetch);
  const auth = await Built.create(openPhone(), { fetch: send, checkAccess: async () => undefined });
  const message = `账号与云同步配置不可用：${reason}`;
  // The recorded result adds that local data stays usable; the refused login below gives the same
  // message without that part.
  expect(auth.consumeAuthResult()).toEqual({ ok: false, message: `${message}；本地数据仍可正常使用` });
  expect(await auth.status()).toMatchObject({ loggedIn: false, browserLoginAvailable: false });
  expect(await auth.beginBrowserLogin()).toEqual({ ok: false, message });
  await expect(auth.accessToken()).rejects.toThrow(refused);
  // No account is even looked up in such a build, so any id gets the same refusal.
  await expect(auth.accountAccessToken("ada")).rejects.toThrow(refused);
  expect(send).not.toHaveBeenCalled();
});
