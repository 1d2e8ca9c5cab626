/*
 * Runs the whole app on a test phone and drives it through `api`, as its interface would, to check
 * who is signed in, whose canvases are on screen and what the interface is told. The backend is
 * opened once for all tests, while each test gets its own phone and two new accounts. Failures are
 * brought about through network faults, locked databases and a secure storage that refuses.
 * `phone.start()` closes the running app, empties `heard` and takes hold of the storage's methods,
 * so the order of a test's steps around it matters.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { activeSessionKey } from "#engine/backend/session/stored-sessions.ts";
import { setLanguage } from "#engine/language/language-store.ts";
import { openAiProviderId } from "#engine/models/built-in/provider-table.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { lastAccountKey } from "#engine/store/storage/account-storage.ts";
import { openWorld, type Person, type World } from "../testing/open-world.ts";
import { TestPhone } from "./testing/test-phone.ts";

let world: World;
let phone: TestPhone;
let anna: Person;
let ben: Person;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world.network.close());
beforeEach(async () => {
  phone = new TestPhone(world);
  anna = await world.backend.auth.accounts.create();
  ben = await world.backend.auth.accounts.create();
  await phone.start();
});
afterEach(() => {
  phone.remove();
  world.network.faults.clear();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const titles = async (): Promise<readonly string[]> => (await api.canvas.list()).map(({ title }) => title);

/**
 * Syncs first, so that what was just made on screen is in the table when it is read. The query
 * sorts by title, and so must the expected lists.
 */
const titlesInCloud = async ({ id }: Person): Promise<readonly string[]> => {
  await api.sync.now();
  const query = "select title from canvases where user_id = $1 order by title";
  const { rows } = await world.backend.database.asService((sql) => sql.query<{ title: string }>(query, [id]));
  return rows.map(({ title }) => title);
};

/**
 * A star marks the active account. With both signed in and Ben on screen this gives "Anna" and
 * "Ben*"; without any star, nobody is active.
 */
const whoIsSignedIn = async (): Promise<readonly string[]> =>
  (await api.auth.accounts()).map(({ userId, active }) => `${userId === anna.id ? "Anna" : "Ben"}${active ? "*" : ""}`);

/**
 * Leaves Ben on screen and Anna in the background. What was heard on the way is dropped, so that a
 * test sees only what its own steps cause.
 */
const signInBoth = async (): Promise<void> => {
  await phone.signIn(anna);
  await phone.signIn(ben, "add-account");
  phone.heard.length = 0;
};

/**
 * Makes a canvas of its own for each question, and returns once the question is sent, without
 * waiting for the answer.
 */
const ask = async (): Promise<string> => {
  const { id: canvasId } = await api.canvas.create();
  const question = { content: "Why do the tides rise?", providerId: openAiProviderId, model: "gpt-6-luna" };
  return (await api.node.send({ canvasId, parentId: null, ...question })).nodeId;
};

test("what was made before the first sign-in is theirs who sign in first, and each account sees its own", async () => {
  await api.canvas.create("Before");
  await phone.signIn(anna);
  expect(await titles()).toEqual(["Before"]);
  const link = await phone.signIn(ben, "add-account");
  expect(await titles()).toEqual([]);
  await api.auth.switchAccount(anna.id);
  expect(await titles()).toEqual(["Before"]);
  // A phone may deliver its last link again at any time.
  await phone.openLink(link);
  const done = "Signed in successfully.";
  // Anna takes over the records already on screen, which gives a message but no change of
  // workspace. Ben's sign-in and the switch back give one pair each, and the repeated link adds
  // nothing.
  expect(phone.heard).toEqual([done, "changing", "ready", "changing", "ready"]);

  await phone.start();
  expect([await whoIsSignedIn(), await titles()]).toEqual([["Anna*", "Ben"], ["Before"]]);
});

test("one link that arrives twice at once signs in once", async () => {
  // `signIn` opens its link itself. Skipping that one call leaves the link unused, for the test to
  // deliver.
  const openLink = vi.spyOn(phone, "openLink").mockResolvedValueOnce();
  const link = await phone.signIn(anna);
  openLink.mockRestore();
  await Promise.all([phone.openLink(link), phone.openLink(link)]);
  expect(phone.heard).toEqual(["Signed in successfully."]);
});

test("a sign-in that failed is told once, and one that could not be read yet goes on with the same link", async () => {
  world.network.faults.add({ match: { path: "/oauth/token" }, drop: "before" });
  const failed = await phone.signIn(anna);
  await phone.openLink(failed);
  expect(phone.heard).toEqual([expect.stringMatching(/^Unable to reach the sign-in service/)]);
  expect(await api.auth.consumeResult()).toMatchObject({ message: phone.heard[0] });
  world.network.faults.clear();
  await phone.start();
  // The failed attempt has used up the link: even with the network back and the app restarted, it
  // yields no further result.
  await phone.openLink(failed);
  expect(await api.auth.consumeResult()).toBeNull();

  const openLink = vi.spyOn(phone, "openLink").mockResolvedValueOnce();
  const link = await phone.signIn(anna);
  openLink.mockRestore();
  // This time the link arrives while the secure storage cannot be read. That must not use it up,
  // since the same link has to work once the storage answers.
  phone.secureStoreFails = () => true;
  await phone.start();
  await phone.openLink(link);
  phone.secureStoreFails = () => false;
  await phone.openLink(link);
  expect(await whoIsSignedIn()).toEqual(["Anna*"]);
});

test("new data waits for whoever signs in, although the phone remembers an account", async () => {
  await signInBoth();
  await api.auth.signOut();
  // Databases and page storage are new, but the secure storage stays, and with it Anna's saved
  // account. She is known, yet not active.
  phone.reinstall();
  await phone.start();
  expect(await whoIsSignedIn()).toEqual(["Anna"]);
  await api.canvas.create("New");
  // Gives the repeating timers their turn. `AccountWorkspaces` must not open Anna's workspace
  // while the records on screen belong to nobody, or "New" could not safely become Ben's.
  await vi.advanceTimersByTimeAsync(30_000);
  await phone.signIn(ben);
  expect(await titles()).toEqual(["New"]);
  await api.auth.switchAccount(anna.id);
  expect(await titles()).toEqual([]);
});

test("whoever signs out and in again hears of finished answers as before, in the language of the app", async () => {
  await phone.signIn(anna);
  await api.auth.signOut();
  await vi.advanceTimersByTimeAsync(30_000);
  await phone.signIn(anna);
  setLanguage("en");
  // This phone has no push service, so the app itself has to put up the notification.
  phone.setActive(false);
  await ask();
  await vi.waitFor(() => expect([...phone.notifications.values()]).toMatchObject([{ title: "Mossferry · New reply" }]));
});

test("an answer goes on while another account is on screen, and can be opened from there", async () => {
  await signInBoth();
  let answer = (): void => undefined;
  const asked = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // Holds back only the first request to the model. The promise above has already put its resolver
  // into `answer`, because an executor runs at once.
  world.network.faults.add({ match: { path: "/responses" }, times: 1, before: () => asked });
  const nodeId = await ask();
  await api.auth.switchAccount(anna.id);
  answer();
  const [toast] = await vi.waitFor(async () => {
    const toasts = await api.notifications.listAccounts();
    expect(toasts).toMatchObject([{ nodeId, accountId: ben.id, kind: "done" }]);
    return toasts;
  });
  await api.notifications.actOnAccount(ben.id, toast?.id ?? "", true);
  expect(await whoIsSignedIn()).toEqual(["Anna", "Ben*"]);
  // The listener is added only after the notice was acted on, so the opening has to be kept until
  // somebody listens.
  const opened = await new Promise((resolve) => api.notifications.onOpen(resolve));
  expect(opened).toMatchObject({ nodeId });
});

test("a deletion that was pending at a switch, or on its way to be, is called off with it", async () => {
  await signInBoth();
  const [pending, onItsWay] = [await ask(), await ask()];
  const stage = (nodeId: string) => api.node.stageSubtreeDelete(nodeId, newId());
  await stage(pending);
  // Not awaited, so that the switch overtakes it. The switch may make it fail, and an uncaught
  // rejection would fail the test run.
  void stage(onItsWay).catch(() => undefined);
  await api.auth.switchAccount(anna.id);
  await api.auth.switchAccount(ben.id);
  // Each question is the only node on its canvas. Staging it again under a new id must count
  // exactly that one.
  for (const nodeId of [pending, onItsWay]) expect(await stage(nodeId)).toEqual({ stagedNodeCount: 1 });
});

test("an account that cannot be opened gives the one before back", async () => {
  await phone.signIn(anna);
  await api.canvas.create("Anna's");
  // An account opened beside the first has a database named after its user id without the dashes.
  phone.lockedDatabases.add(`mossferry_account_${ben.id.replaceAll("-", "")}`);
  vi.spyOn(console, "warn").mockReturnValue();
  phone.heard.length = 0;
  await phone.signIn(ben, "add-account");
  const problem = expect.stringMatching(/^登录回调处理失败：mossferry_account_\w+ is locked$/);
  // The "ready" is for Anna's workspace, which comes back before the problem is told.
  expect(phone.heard).toEqual(["changing", "ready", problem]);
  await expect(api.auth.switchAccount(ben.id)).rejects.toThrow("is locked");
  expect([await whoIsSignedIn(), await titles()]).toEqual([["Anna*", "Ben"], ["Anna's"]]);
  expect(await api.sync.now()).toMatchObject({ error: null });

  await api.auth.signOut();
  await expect(api.auth.switchAccount(ben.id)).rejects.toThrow("is locked");
  expect(await api.auth.consumeResult()).toMatchObject({ ok: false, message: expect.stringContaining("is locked") });
  // With Anna signed out there is no session to give back. Her records stay on screen, Ben stays
  // in the list, and nobody is active.
  expect([await whoIsSignedIn(), await titles()]).toEqual([["Ben"], ["Anna's"]]);

  phone.lockedDatabases.clear();
  // `#openOther` drops an opening that failed, so the next switch tries the database again without
  // a restart.
  await api.auth.switchAccount(ben.id);
  expect([await whoIsSignedIn(), await titles()]).toEqual([["Ben*"], []]);
});

test("when not even the account before can be given back, nobody is signed in over its data", async () => {
  await signInBoth();
  await api.auth.switchAccount(anna.id);
  await api.canvas.create("Anna's");
  phone.lockedDatabases.add(`mossferry_account_${ben.id.replaceAll("-", "")}`);
  vi.spyOn(console, "warn").mockReturnValue();
  // Ben's database was already open, and the lock only stops new openings. After the restart it
  // has to be opened again.
  await phone.start();
  // The storage works until the switch is under way, then fails, so that the way back to Anna's
  // session is barred too.
  phone.secureStoreFails = () => phone.heard.includes("changing");
  await expect(api.auth.switchAccount(ben.id)).rejects.toThrow("is locked");
  phone.secureStoreFails = () => false;
  expect([await whoIsSignedIn(), await titles()]).toEqual([["Anna", "Ben"], ["Anna's"]]);
  await api.auth.switchAccount(anna.id);
  expect([await whoIsSignedIn(), await titles()]).toEqual([["Anna*", "Ben"], ["Anna's"]]);
});

test("what was meant for one account never happens to the next", async () => {
  await signInBoth();
  // Taken before the switch, these stay tied to Ben's workspace, whereas `api` would lead to the
  // one now on screen.
  const { auth, canvas } = api;
  const switching = auth.switchAccount(anna.id);
  await expect(auth.signOut()).rejects.toThrow("Account changed; previous workspace request discarded");
  await switching;
  // This call throws at once instead of returning a rejected promise, hence the function around
  // it.
  expect(() => canvas.create()).toThrow("Account changed; previous workspace request discarded");
  expect(await whoIsSignedIn()).toEqual(["Anna*", "Ben"]);
});

test("while the phone keeps its secure storage locked, the last account's data are there and nobody is signed out", async () => {
  await signInBoth();
  await api.canvas.create("Ben's");
  // Has to come before the start, which copies the storage's methods into its wrapper. A spy set
  // later would never be called.
  const locked = vi.spyOn(phone.secureStore, "getItem").mockRejectedValue(new Error("locked"));
  await phone.start();
  expect(await titles()).toEqual(["Ben's"]);
  // Built by `validateLogin` for a session that cannot be read at a start: what failed, that it
  // will be retried, then the storage's own error.
  const message = "账号会话暂时无法恢复，已保留本机登录凭据；稍后将自动重试：locked";
  expect(await api.auth.consumeResult()).toEqual({ ok: false, message });
  locked.mockRestore();
  expect(await api.auth.status()).toMatchObject({ loggedIn: true, email: ben.email });
  expect(await api.sync.now()).toMatchObject({ error: null });
});

test("whoever turns out to be signed in, once that can be read, gets their own data on screen", async () => {
  await phone.signIn(anna);
  await api.canvas.create("Anna's");
  await phone.signIn(ben, "add-account");
  localStorage.setItem(lastAccountKey, "");
  const locked = vi.spyOn(phone.secureStore, "getItem").mockRejectedValue(new Error("locked"));
  await phone.start();
  expect(await titles()).toEqual(["Anna's"]);
  // Lets what the start began come to its end. The storage then opens in the middle of the next question.
  await api.sync.now();
  await api.auth.accounts().catch(() => undefined);
  locked.mockReset();
  // Three refusals use up the attempts of one reading, and the next reading succeeds.
  for (let attempt = 0; attempt < 3; attempt += 1) locked.mockRejectedValueOnce(new Error("locked"));
  // The question itself finds out that Ben is signed in. His workspace replaces Anna's meanwhile,
  // so an answer begun in hers is thrown away.
  await expect(api.auth.status()).rejects.toThrow("Account changed; previous workspace result discarded");
  expect([await whoIsSignedIn(), await titles()]).toEqual([["Anna", "Ben*"], []]);
});

test.each([3, 4])("a session that a start fails to read %i times is not taken for a stranger's", async (times) => {
  await signInBoth();
  await api.canvas.create("Ben's");
  localStorage.setItem(lastAccountKey, "");
  vi.spyOn(console, "warn").mockReturnValue();
  const { getItem } = phone.secureStore;
  // Each reading makes three attempts.
  let failures = times * 3;
  // Only readings of the active session fail and count: 9 refusals for three readings, 12 for
  // four. The original method was taken out beforehand, as calling it through the store would end
  // up here again.
  vi.spyOn(phone.secureStore, "getItem").mockImplementation((key) =>
    key === activeSessionKey && failures-- > 0 ? Promise.reject(new Error("locked")) : getItem(key),
  );
  await phone.start();
  phone.setActive(true);
  await vi.waitFor(async () => expect(await titles()).toEqual(["Ben's"]));
  await api.auth.switchAccount(anna.id);
  // Anna's empty list shows that Ben's canvas was not handed to her while his session was
  // unreadable.
  expect([await whoIsSignedIn(), await titles()]).toEqual([["Anna*", "Ben"], []]);
});

test("a sign-out that fails is told, and the account works on", async () => {
  await phone.signIn(anna);
  phone.heard.length = 0;
  phone.secureStoreFails = () => true;
  const problem = /^退出账号时清理安全会话失败：/;
  await expect(api.auth.signOut()).rejects.toThrow(problem);
  phone.secureStoreFails = () => false;
  // The same failure reaches the caller as a rejection, the interface as an event, and whoever
  // asks later through `consumeResult`.
  expect(phone.heard).toEqual([expect.stringMatching(problem)]);
  expect(await api.auth.consumeResult()).toEqual({ ok: false, message: phone.heard[0] });
  await api.canvas.create("Still here");
  expect(await titlesInCloud(anna)).toEqual(["Still here"]);
});

test("only another account can be forgotten, and finds its data when it comes back", async () => {
  await signInBoth();
  await api.canvas.create("Ben's");
  await expect(api.auth.forgetAccount(ben.id)).rejects.toThrow("Sign out of the active account first");
  await api.auth.switchAccount(anna.id);
  await api.auth.forgetAccount(ben.id);
  expect(await whoIsSignedIn()).toEqual(["Anna*"]);
  await expect(api.auth.switchAccount(ben.id)).rejects.toThrow("账号操作失败：Saved account not found; sign in again");
  await phone.signIn(ben, "add-account");
  await api.canvas.create("Back");
  // "Ben's" was made before he was forgotten, so forgetting an account takes it off this phone
  // without deleting its canvases.
  expect(await titlesInCloud(ben)).toEqual(["Back", "Ben's"]);
});

test("records that cannot be made an account's own sign it out again", async () => {
  const mine = { type: "openai", name: "Mine", baseUrl: "", apiKey: "sk-lost", models: ["gpt-6-luna"] } as const;
  await api.provider.save(mine);
  // Removes the saved API key but leaves the provider's record in the database, so the records can
  // no longer be bound to an account.
  for (const key of await phone.secureStore.keys()) await phone.secureStore.remove(key);
  await phone.signIn(anna);
  expect(phone.heard).toEqual([expect.stringMatching(/^当前登录账号与本机数据不匹配，已取消登录：本机 API Key/)]);
  // A refused binding leads `validateLogin` to sign out, so Anna does not stay in the list over
  // records that are not hers.
  expect(await whoIsSignedIn()).toEqual([]);
});
