/*
 * Drives the session manager against an emulated backend on an in-process network, with a clock
 * that moves only when a test moves it. Every test begins with two new accounts and no network
 * faults. Most sign Bob in and then Ada, which leaves Ada active and Bob in the background. A
 * restart of the app is a second manager over the same stored texts: it knows only what the first
 * one wrote. Access tokens last an hour, so the seconds that pass decide whether a token is fresh,
 * in its last minute or ended.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { Account } from "#emulators/backend/auth/accounts.ts";
import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import type { FaultRule } from "#emulators/network/faults.ts";
import { createNetwork, type InProcessNetwork } from "#emulators/network/in-process-network.ts";
import { openTestKeychain } from "#emulators/phone/testing/open-secure-store.ts";
import type { SessionStore } from "#engine/platform/secure-store.ts";
import { backendAnonKey, backendBaseUrl, oauthClientId } from "#engine/shared/build-settings.ts";
import { OAuthSessionManager } from "./session-manager.ts";
import { accountsKey, activeSessionKey, legacySessionKeys } from "./stored-sessions.ts";

let backend: EmulatedBackend;
let network: InProcessNetwork;
let ada: Account;
let bob: Account;
beforeAll(async () => {
  backend = await createBackend();
  network = createNetwork([backend]);
});
afterAll(() => network.close());
beforeEach(async () => {
  // Only the date and timeouts are faked. The fixed start matters to the handmade tokens further
  // down, whose end at 1,900,003,600 seconds is one hour after it.
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"], now: 1_900_000_000_000 });
  network.faults.clear();
  ada = await backend.auth.accounts.create();
  bob = await backend.auth.accounts.create();
});
afterEach(() => void vi.useRealTimers());

/**
 * Moves the date without firing timers, so a token can age while no timeout runs out.
 */
const passSeconds = (seconds: number): void => void vi.setSystemTime(Date.now() + seconds * 1_000);

const storeIn = (texts: Map<string, string>): SessionStore => ({
  getItem: async (key) => texts.get(key) ?? null,
  setItem: async (key, text) => void texts.set(key, text),
  removeItem: async (key) => void texts.delete(key),
});

/**
 * The new manager has nothing in memory. The default clock is looked up at each call, which is how
 * it gets the faked one.
 */
const start = (store: SessionStore, now = Date.now): OAuthSessionManager =>
  new OAuthSessionManager(store, {
    baseUrl: backendBaseUrl,
    apiKey: backendAnonKey,
    clientId: oauthClientId,
    fetch: network.fetch,
    now,
  });

const signIn = async (phone: OAuthSessionManager, account: Account) =>
  await phone.setTokenResponse({ ...(await backend.auth.openSession(account)) });

/** A phone with Bob signed in, and Ada, who is active. */
const openPhone = async () => {
  const texts = new Map<string, string>();
  const store = storeIn(texts);
  const phone = start(store);
  await signIn(phone, bob);
  await signIn(phone, ada);
  return { phone, store, texts };
};

/**
 * Asks the backend whose token it is, because a refreshed token has another text but must still
 * belong to the same user. Gives null for anything but a signed-in user.
 */
const userOf = (token: string | null): string | null => {
  const caller = backend.auth.callerOf(token ?? "");
  return caller?.role === "authenticated" ? caller.userId : null;
};

/**
 * Sign-ins here take their session straight from the emulator and not over the network, so these
 * requests are refreshes alone.
 */
const refreshes = () => network.faults.received({ path: "/token" }).length;

test("a token serves until a minute before its end; then all who ask share one refresh", async () => {
  const { phone } = await openPhone();
  const first = await phone.accessToken();
  // After 3,539 of 3,600 seconds there are 61 left and the token still serves; the next second
  // leaves 60, and a refresh is due.
  passSeconds(3_539);
  expect(await phone.accessToken()).toBe(first);
  expect(refreshes()).toBe(0);
  passSeconds(1);
  const tokens = phone.accountTokens(ada.id);
  // Three ways to ask at the same moment: for the active account, for Ada by her ID, and with the
  // old token named as no longer good. All must end in one request and one new token.
  const all = await Promise.all([phone.accessToken(), tokens.accessToken(), tokens.refreshAccessToken(first ?? "")]);
  expect(new Set(all).size).toBe(1);
  expect(all[0]).not.toBe(first);
  expect(refreshes()).toBe(1);
  // Whoever still holds the old token gets the new one, unless the old one was another account's.
  expect(await phone.refreshAccessToken(first ?? "")).toBe(all[0]);
  expect(await phone.accountTokens(bob.id).refreshAccessToken(first ?? "")).toBeNull();
  expect(refreshes()).toBe(1);
});

test.each<[string, Omit<FaultRule, "match">]>([
  ["Unable to reach the OAuth token endpoint", { drop: "before" }],
  ["Unable to reach the OAuth token endpoint", { delayMs: 40_000 }],
  ["OAuth token endpoint returned an invalid response", { response: { status: 200, body: "<h1>Welcome</h1>" } }],
  ["OAuth token response is incomplete", { response: { status: 200, body: { access_token: "token" } } }],
  ["Too many requests", { response: { status: 429, body: { code: 429, msg: "Too many requests" } } }],
  ["OAuth refresh failed with HTTP 500", { response: { status: 500, body: {} } }],
])("a refresh that fails leaves the old token in use until its end: %s %j", async (message, fault) => {
  const { phone } = await openPhone();
  const old = await phone.accessToken();
  // Thirty seconds pass while the request is open, so an answer delayed by 40 seconds never
  // arrives and the manager must give up by itself. The empty catch keeps a rejection during that
  // time from counting as unhandled; the promise returned still rejects.
  const ask = async () => {
    const token = phone.accessToken();
    token.catch(() => undefined);
    await vi.advanceTimersByTimeAsync(30_000);
    return await token;
  };
  network.faults.add({ match: { path: "/oauth/token" }, ...fault });
  // The first ask runs from second 3,560 to 3,590, when the old token is still good. The 40
  // seconds added later make it 3,630, past its end, and only then does the failure reach the
  // caller.
  passSeconds(3_560);
  expect(await ask()).toBe(old);
  expect(phone.snapshot()).toMatchObject({ userId: ada.id, recoveryFailure: "refresh" });
  passSeconds(40);
  await expect(ask()).rejects.toMatchObject({ name: "OAuthSessionRefreshError", message });
  network.faults.clear();
  expect(userOf(await phone.accessToken())).toBe(ada.id);
  expect(phone.snapshot().recoveryFailure).toBeNull();
});

test.each(["browser", "legacy"] as const)(
  "a %s session that the backend ended goes once its token ends",
  async (kind) => {
    // The session lies under a key of the older layout. The first read must move it to the two
    // present keys and leave nothing behind under the old one.
    const texts = new Map([[legacySessionKeys[0], JSON.stringify(await backend.auth.openSession(ada, kind))]]);
    const phone = start(storeIn(texts));
    const old = await phone.accessToken();
    expect([...texts.keys()].sort()).toEqual([activeSessionKey, accountsKey]);
    await backend.auth.endSessions(ada);
    // At 3,590 seconds a refresh is due and the backend refuses it, yet the token has ten seconds
    // left and is still handed out. At 3,600 the account is signed out and only an empty list
    // stays stored.
    passSeconds(3_590);
    expect(await phone.accessToken()).toBe(old);
    passSeconds(10);
    expect(await phone.accessToken()).toBeNull();
    expect(phone.snapshot()).toEqual({ userId: null, email: null, recoveryFailure: null });
    expect([...texts]).toEqual([[accountsKey, "[]"]]);
  },
);

test.each([
  [400, { code: 400, error_code: "session_expired", msg: "Invalid Refresh Token: Session Expired" }],
  [403, { code: "session_not_found", message: "Session not found" }],
  [400, { code: 400, error_code: "user_banned", msg: "Invalid Refresh Token: User Banned" }],
])("the backend may end a session for reasons of its own: %i %j", async (status, body) => {
  const { phone } = await openPhone();
  network.faults.add({ match: { path: "/oauth/token" }, response: { status, body } });
  // The token has ended exactly now, so nothing covers up the refusal. It must count as a
  // sign-out, with null and no recovery failure, and not as an error to try again.
  passSeconds(3_600);
  expect(await phone.accessToken()).toBeNull();
  expect(phone.snapshot()).toMatchObject({ userId: null, recoveryFailure: null });
});

test.each([
  ["active", 0, 1],
  ["background", 0, 1],
  ["background", 7_200, 2],
])("a new session of the %s account waits until it can be stored (%i s later)", async (place, later, requests) => {
  const { phone, store, texts } = await openPhone();
  const account = place === "active" ? ada : bob;
  const tokens = phone.accountTokens(account.id);
  const old = await tokens.accessToken();
  const write = vi.spyOn(store, "setItem").mockRejectedValue(new Error("The keychain is locked"));
  passSeconds(3_560);
  // The refresh succeeds but its result cannot be written, so callers keep the old token. The
  // second ask must not fetch yet another session, as the count of requests below shows.
  expect([await tokens.accessToken(), await tokens.accessToken()]).toEqual([old, old]);
  // The snapshot speaks of the active account alone; trouble with Bob's session does not show in
  // it.
  expect(phone.snapshot().recoveryFailure).toBe(place === "active" ? "storage" : null);
  write.mockRestore();
  passSeconds(later);
  // With no time passed, the waiting session is stored and its token served, which makes one
  // request in all. After 7,200 seconds that token has ended too, and a second refresh is needed.
  const next = await tokens.accessToken();
  expect([userOf(next), next === old, refreshes()]).toEqual([account.id, false, requests]);
  // A restarted app gives the same token, so it was stored and not just handed out.
  expect(await start(storeIn(texts)).accountTokens(account.id).accessToken()).toBe(next);
  expect(phone.snapshot().recoveryFailure).toBeNull();
});

test("whatever is stored next takes the waiting sessions along", async () => {
  const { phone, store, texts } = await openPhone();
  const write = vi.spyOn(store, "setItem").mockRejectedValue(new Error("The keychain is locked"));
  for (const { id } of [ada, bob]) await phone.accountTokens(id).refreshAccessToken();
  write.mockRestore();
  await phone.switchAccount(bob.id);
  // Two hours end every access token, so the restarted app depends on the refresh tokens that the
  // switch wrote, for Bob and for Ada alike.
  passSeconds(7_200);
  const restarted = start(storeIn(texts));
  for (const { id } of [ada, bob]) expect(userOf(await restarted.accountTokens(id).accessToken())).toBe(id);
});

test("a refresh finds its account after a switch, and leaves it alone after a sign-out or a new sign-in", async () => {
  const { phone, texts } = await openPhone();
  // Lets something happen while the refresh has its request under way. Asking without a token
  // forces a refresh, however fresh the present one is.
  const refreshDuring = async (act: () => unknown) => {
    network.faults.add({ match: { path: "/oauth/token" }, times: 1, before: act });
    return await phone.accountTokens(ada.id).refreshAccessToken();
  };
  expect(userOf(await refreshDuring(() => phone.switchAccount(bob.id)))).toBe(ada.id);
  expect(userOf(await refreshDuring(() => phone.switchAccount(ada.id)))).toBe(ada.id);
  // The answer to the older session's refresh comes after the new sign-in and must not replace it
  // in the store; the restart two hours later shows that what is stored still works.
  await refreshDuring(() => signIn(phone, ada));
  passSeconds(7_200);
  expect(userOf(await start(storeIn(texts)).accessToken())).toBe(ada.id);

  const restarted = start(storeIn(texts));
  network.faults.add({ match: { path: "/oauth/token" }, times: 1, before: () => restarted.clear() });
  // An answer that comes after the sign-out must not bring Ada back: the caller gets null, and Bob
  // alone stays in the list.
  expect(await restarted.refreshAccessToken()).toBeNull();
  expect(await restarted.accounts()).toMatchObject([{ userId: bob.id }]);
});

test("a refresh that fails says nothing about a session that has come or gone meanwhile", async () => {
  const { phone } = await openPhone();
  // Two hours pass before each try, so the token has ended and a failed refresh could not hide
  // behind it. The fault holds for one request only.
  const failDuring = async (act: () => unknown) => {
    passSeconds(7_200);
    network.faults.add({ match: { path: "/oauth/token" }, times: 1, before: act, drop: "after" });
    return await phone.accessToken();
  };
  // The caller gets the token of the new session instead of the old one's error; after a sign-out
  // it gets null.
  expect(userOf(await failDuring(() => signIn(phone, ada)))).toBe(ada.id);
  expect(phone.snapshot().recoveryFailure).toBeNull();
  expect(await failDuring(() => phone.clear())).toBeNull();
});

test("a refusal that quotes the refresh token is not repeated", async () => {
  const session = await backend.auth.openSession(ada);
  const phone = start(storeIn(new Map()));
  await phone.setTokenResponse({ ...session });
  const body = { error: "server_error", error_description: `Cannot look up ${session.refresh_token}` };
  network.faults.add({ match: { path: "/oauth/token" }, response: { status: 500, body } });
  passSeconds(7_200);
  // The description holds the refresh token, so the message falls back to the bare error code. The
  // pattern is anchored at both ends to rule out any addition.
  await expect(phone.accessToken()).rejects.toThrow(/^server_error$/);
});

test.each(["browser", "legacy"] as const)("a clock that is ahead costs a %s session one refresh", async (kind) => {
  const texts = new Map([[activeSessionKey, JSON.stringify(await backend.auth.openSession(ada, kind))]]);
  // This clock runs a day ahead, so even a token just issued for an hour seems to have ended 23
  // hours ago. Judged by that alone, each of the three asks would refresh.
  const phone = start(storeIn(texts), () => Date.now() + 86_400_000);
  for (let asked = 0; asked < 3; asked += 1) expect(userOf(await phone.accessToken())).toBe(ada.id);
  expect(refreshes()).toBe(1);
});

/** The app may be closed at any moment. `lost` is what no phone can keep: an answer of which nothing was written. */
test.each<[string, (phone: OAuthSessionManager) => Promise<unknown>, { lost?: "ada" | "bob"; leaves?: "ada" }]>([
  ["a refresh", (phone) => phone.refreshAccessToken(), { lost: "ada" }],
  ["a refresh in the background", (phone) => phone.accountTokens(bob.id).refreshAccessToken(), { lost: "bob" }],
  ["a switch", (phone) => phone.switchAccount(bob.id), {}],
  ["a new sign-in", (phone) => signIn(phone, ada), {}],
  ["a sign-out", (phone) => phone.clear(), { leaves: "ada" }],
])("closing the app during %s signs nobody out", async (_, act, { lost, leaves }) => {
  // Each round begins with a new phone and lets one write more through than the last: none, then
  // one, then two. The loop ends with the round in which the action completes before its writes
  // run out.
  for (let writes = 0, isComplete = false; !isComplete; writes += 1) {
    const { texts, store } = await openPhone();
    const closed = Promise.withResolvers<false>();
    let left = writes;
    const unlessClosed =
      <Values extends unknown[]>(write: (...values: Values) => Promise<void>) =>
      async (...values: Values): Promise<void> => {
        if (left === 0) closed.resolve(false);
        // A write beyond the limit never settles, so the action stops there as if the app had been
        // closed. The count stays at zero, which holds up any later write as well.
        if (left === 0) await closed.promise.then(() => new Promise(() => undefined));
        left -= 1;
        await write(...values);
      };
    // Removals count as writes too, since the app may be closed between any two changes to the
    // store. Reads are not held up.
    const closing = { ...store, setItem: unlessClosed(store.setItem), removeItem: unlessClosed(store.removeItem) };
    isComplete = await Promise.race([act(start(closing)).then(() => true), closed.promise]);
    const phone = start(storeIn(texts));
    passSeconds(7_200);
    for (const [name, { id }] of Object.entries({ ada, bob })) {
      // The refreshed account may be gone only if not a single write got through; after the first
      // one it must be recoverable. The account that signs out is not looked at in any round.
      if (name === leaves || (name === lost && writes === 0)) continue;
      expect(userOf(await phone.accountTokens(id).accessToken()), `${name} after ${writes} writes`).toBe(id);
    }
  }
});

test("a session that cannot be read is no sign-out, and is read again", async () => {
  const { texts } = await openPhone();
  const store = storeIn(texts);
  // Only the first read fails; later ones reach the real store. The snapshot has no user then, but
  // "storage" tells this state from a sign-out, and the next ask reads again.
  vi.spyOn(store, "getItem").mockRejectedValueOnce(new Error("The keychain is locked"));
  const phone = start(store);
  await expect(phone.accessToken()).rejects.toThrow("The keychain is locked");
  expect(phone.snapshot()).toEqual({ userId: null, email: null, recoveryFailure: "storage" });
  expect(userOf(await phone.accessToken())).toBe(ada.id);
  expect(phone.snapshot()).toEqual({ userId: ada.id, email: ada.email, recoveryFailure: null });
});

test("a token that comes due behind an iPhone's lock signs nobody out", async () => {
  const keychain = openTestKeychain("ios");
  // Entries that can be read and written while the phone is unlocked alone.
  const store = keychain.package();
  const phone = start(store);
  await signIn(phone, bob);
  await signIn(phone, ada);
  keychain.condition.isLocked = true;
  // Forty seconds are left, so a refresh is due while the keychain can be neither read nor
  // written. The user must get a working token all the same.
  passSeconds(3_560);
  expect(userOf(await phone.accessToken())).toBe(ada.id);
  keychain.condition.isLocked = false;
  // The first ask after unlocking can write again. The restart below needs that, as it has nothing
  // but the keychain to go by.
  expect(userOf(await phone.accessToken())).toBe(ada.id);
  passSeconds(7_200);
  const restarted = start(store);
  for (const { id } of [ada, bob]) expect(userOf(await restarted.accountTokens(id).accessToken())).toBe(id);
});

test.each([
  [[activeSessionKey], ["ada", "bob"]],
  [[accountsKey], ["ada"]],
  [[activeSessionKey, accountsKey], ["ada"]],
])("signing in anew replaces what Android can no longer decrypt (%j), and nothing else does", async (keys, kept) => {
  const { condition, restart } = openTestKeychain("android");
  const before = start(restart());
  await signIn(before, bob);
  await signIn(before, ada);
  const damaged = keys.map((key) => `mossferry_${key}`);
  for (const key of damaged) condition.damaged.add(key);
  const phone = start(restart());
  await expect(phone.accessToken()).rejects.toThrow("An OS error occurred");
  // The failed read must not delete or overwrite anything: the error goes to the caller and the
  // entries stay until somebody signs in.
  expect([...condition.damaged]).toEqual(damaged);
  await signIn(phone, ada);
  const restarted = start(restart());
  expect(userOf(await restarted.accessToken())).toBe(ada.id);
  const names = (await restarted.accounts()).map(({ userId }) => (userId === ada.id ? "ada" : "bob"));
  // Bob stands only in the list of accounts, so he is lost when that entry is damaged and kept
  // when it is just the active session. The new sign-in puts Ada back either way.
  expect(names.toSorted()).toEqual(kept);
});

test("requests do not wait for a storage that is being put right", async () => {
  const { phone, store } = await openPhone();
  const write = vi.spyOn(store, "setItem").mockRejectedValueOnce(new Error("The keychain is locked"));
  await expect(phone.switchAccount(bob.id)).rejects.toThrow("The keychain is locked");
  // The next write, which makes up for the failed one, hangs until the test lets it go. Meanwhile
  // Ada's token must be served, because the switch to Bob did not take place.
  const slowWrite = Promise.withResolvers<void>();
  write.mockReturnValueOnce(slowWrite.promise);
  expect(userOf(await phone.accessToken())).toBe(ada.id);
  expect(phone.snapshot().recoveryFailure).toBe("storage");
  slowWrite.resolve();
  // Unlike a request for a token, this waits for the repair, so the failure is gone afterwards.
  await phone.initialize();
  expect(phone.snapshot().recoveryFailure).toBeNull();
});

test("accounts stand beside each other until they are forgotten or signed out", async () => {
  const { phone } = await openPhone();
  const summary = ({ id: userId, email }: Account, active: boolean) => ({ userId, email, active });
  expect(await phone.accounts()).toEqual([summary(bob, false), summary(ada, true)]);
  await expect(phone.forgetAccount(ada.id)).rejects.toThrow("Sign out of the active account first");
  await expect(phone.switchAccount("carl")).rejects.toThrow("Saved account not found; sign in again");
  await phone.switchAccount(bob.id);
  expect(await phone.accounts()).toEqual([summary(bob, true), summary(ada, false)]);
  await phone.forgetAccount(ada.id);
  // Forgetting an account that is no longer there is no error.
  await phone.forgetAccount(ada.id);
  await phone.clear();
  expect(await phone.accounts()).toEqual([]);
  expect(await phone.accountTokens(ada.id).accessToken()).toBeNull();
});

test("a sign-in takes nothing from the account that was active", async () => {
  const { phone } = await openPhone();
  // Only the claims in the middle matter here. Without a "sub" the answer names no user and must
  // be refused, not credited to Ada because she is active.
  const token = (claims: object) => `.${btoa(JSON.stringify({ exp: 1_900_003_600, ...claims }))}.`;
  const answer = (claims: object) => ({ access_token: token(claims), refresh_token: "next" });
  await expect(phone.setTokenResponse(answer({}))).rejects.toThrow("OAuth token response is incomplete");
  // The answer has no email address. Ada keeps the one already known for her, while Carl gets null
  // and not hers.
  expect(await phone.setTokenResponse(answer({ sub: ada.id }))).toMatchObject({ userId: ada.id, email: ada.email });
  expect(await phone.setTokenResponse(answer({ sub: "carl" }))).toMatchObject({ userId: "carl", email: null });
});

test.each([
  ["a list that cannot be read", () => "secret-token", []],
  ["one damaged entry", (list: string) => JSON.stringify(["secret-token", ...JSON.parse(list)]), ["bob"]],
])("%s keeps nobody from signing in and out, and is logged without its content", async (_, damage, others) => {
  const log = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const { store, texts } = await openPhone();
  // The damage is done before the new manager starts, so that it meets it on its first read.
  texts.set(accountsKey, damage(texts.get(accountsKey) ?? ""));
  const phone = start(store);
  const names = async () => {
    const accounts = await phone.accounts();
    return accounts.map(({ userId }) => (userId === ada.id ? "ada" : "bob"));
  };
  // Ada appears in both cases because the active session is stored apart from the list. Bob
  // survives one bad entry beside his own, but not a list that cannot be parsed.
  expect((await names()).sort()).toEqual(["ada", ...others]);
  expect(userOf(await phone.accessToken())).toBe(ada.id);
  await phone.clear();
  expect(await names()).toEqual(others);
  await signIn(phone, bob);
  expect(userOf(await start(store).accessToken())).toBe(bob.id);
  expect(log).toHaveBeenCalled();
  // The damaged text stands for a credential: the log may say that something was unreadable, but
  // not quote it.
  expect(JSON.stringify(log.mock.calls)).not.toContain("secret-token");
});
