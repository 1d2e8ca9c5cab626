import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { openTestKeychain } from "#emulators/phone/testing/open-secure-store.ts";
import { accountsKey, activeSessionKey } from "#engine/backend/session/stored-sessions.ts";
import { setLanguage } from "#engine/language/language-store.ts";
import { openAiProviderId } from "#engine/models/built-in/provider-table.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { openWorld, type Person, type World } from "../testing/open-world.ts";
import { TestPhone } from "./testing/test-phone.ts";

// A secure storage that fails is asked again after a while, call by call.
vi.mock("#engine/shared/async.ts", async (original) => {
  const real = await original<typeof import("#engine/shared/async.ts")>();
  return { ...real, wait: (milliseconds: number) => real.wait(milliseconds / 200) };
});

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
  phone.hasPush = true;
  await phone.start();
  await phone.signIn(anna);
  await phone.signIn(ben, "add-account");
});
afterEach(() => {
  phone.remove();
  world.network.faults.clear();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Whose notices the backend sends to the phone, in which language, and whether with a sound. */
const registrations = async (token = phone.pushToken): Promise<readonly string[]> => {
  const query = "select user_id, language, sound from push_devices where token = $1";
  const { rows } = await world.backend.database.asService((sql) =>
    sql.query<{ user_id: string; language: string; sound: boolean }>(query, [token]),
  );
  const names = { [anna.id]: "Anna", [ben.id]: "Ben" };
  return rows.map((row) => `${names[row.user_id]} ${row.language} ${row.sound ? "loud" : "quiet"}`).toSorted();
};

const eventually = (expected: readonly string[]): Promise<void> =>
  vi.waitFor(async () => expect(await registrations()).toEqual(expected));

test("every account is registered with its own wishes, also one that was never on screen since the start", async () => {
  setLanguage("en");
  await eventually(["Anna en loud", "Ben en loud"]);
  await phone.start();
  setLanguage("zh-CN");
  await api.settings.set({ conversationNotificationVolume: 0 });
  await eventually(["Anna zh loud", "Ben zh quiet"]);
  await api.settings.set({ conversationNotificationsEnabled: false });
  await eventually(["Anna zh loud"]);
});

test("a turn that ends right after a restart is told by the backend alone", async () => {
  await eventually(["Anna zh loud", "Ben zh loud"]);
  const registration = Promise.withResolvers<void>();
  world.network.faults.add({ match: { path: "/push_devices", method: "POST" }, before: () => registration.promise });
  await phone.start();
  phone.setActive(false);
  const told = vi.fn();
  api.notifications.onNotice(told);
  const { id: canvasId } = await api.canvas.create("Ben's");
  await api.node.send({ canvasId, parentId: null, content: "Hi", providerId: openAiProviderId, model: "gpt-6-luna" });
  await vi.waitFor(() => expect(told).toHaveBeenCalled());
  await new Promise((done) => setTimeout(done, 0));
  expect(phone.notifications.size).toBe(0);
  registration.resolve();
});

test("nothing is sent any more for whoever signs out or is forgotten", async () => {
  setLanguage("en");
  await eventually(["Anna en loud", "Ben en loud"]);
  await api.auth.forgetAccount(anna.id);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await registrations()).toEqual(["Ben en loud"]);
  await api.auth.signOut();
  expect(await registrations()).toEqual([]);
  await phone.signIn(ben);
  await eventually(["Ben en loud"]);
});

test("a sign-out that fails on the way leaves the account registered", async () => {
  setLanguage("en");
  await eventually(["Anna en loud", "Ben en loud"]);
  phone.secureStoreFails = () => true;
  await expect(api.auth.signOut()).rejects.toThrow(/^退出账号时清理安全会话失败：/);
  phone.secureStoreFails = () => false;
  await vi.advanceTimersByTimeAsync(60_000);
  await eventually(["Anna en loud", "Ben en loud"]);

  vi.spyOn(console, "warn").mockReturnValue();
  world.network.faults.add({ match: { path: "/push_devices", method: "DELETE" }, drop: "before" });
  await expect(api.auth.forgetAccount(anna.id)).rejects.toThrow();
  expect((await api.auth.accounts()).length).toBe(2);
});

test.each([
  ["gets no token from the push service", () => (phone.pushToken = null)],
  ["still asks whether notifications may be shown", () => (phone.allowsNotifications = null)],
])("accounts are added, removed and signed out on a phone that %s", async (_, hinder) => {
  phone.remove();
  phone = new TestPhone(world);
  phone.hasPush = true;
  hinder();
  await phone.start();
  await phone.signIn(anna);
  await phone.signIn(ben, "add-account");
  await api.auth.forgetAccount(anna.id);
  expect(await api.auth.accounts()).toMatchObject([{ userId: ben.id, active: true }]);
  await api.auth.signOut();
  expect(await api.auth.accounts()).toEqual([]);
});

test("what was tapped once is not followed again when Android starts the app with it", async () => {
  const { id: canvasId } = await api.canvas.create("Ben's");
  const model = { providerId: openAiProviderId, model: "gpt-6-luna" };
  const { nodeId } = await api.node.send({ canvasId, parentId: null, content: "Hi", ...model });
  const link = await phone.signIn(ben);
  const tap = (id: number): void => {
    const conversationNotice = { id: `notice ${id}`, nodeId, canvasId, kind: "done" };
    phone.tap({ id, extra: { conversationNotice, userId: ben.id } });
  };
  const push = (): void => phone.push({ nodeId, canvasId, kind: "done", userId: ben.id }, "tapped", "0:1");
  const opened: string[] = [];
  const listen = () => api.notifications.onOpen(({ id }) => opened.push(id));
  listen();
  tap(1);
  push();
  await vi.waitFor(() => expect(opened).toEqual(["notice 1", `terminal:${nodeId}`]));

  await phone.start();
  listen();
  await phone.openLink(link);
  tap(1);
  push();
  tap(2);
  await vi.waitFor(() => expect(opened.slice(2)).toEqual(["notice 2"]));
  expect(phone.heard).toEqual([]);
});

test("whoever can no longer be read from the secure storage signs in anew", async () => {
  phone.remove();
  phone = new TestPhone(world);
  phone.hasPush = true;
  const keychain = openTestKeychain("android");
  phone.secureStore = keychain.restart();
  await phone.start();
  await phone.signIn(anna);
  for (const key of [activeSessionKey, accountsKey, "auth_browser_login_state"])
    keychain.condition.damaged.add(`mossferry_${key}`);
  await phone.start();
  await phone.signIn(anna);
  expect(await api.auth.accounts()).toMatchObject([{ userId: anna.id, active: true }]);
});

test("a phone is taken off the list although its push service gives it no token any more", async () => {
  setLanguage("en");
  await eventually(["Anna en loud", "Ben en loud"]);
  const token = phone.pushToken;
  phone.pushToken = null;
  await phone.start();
  await api.auth.signOut();
  expect(await registrations(token)).toEqual(["Anna en loud"]);
});

test("a question for an account that is not on screen is told before its card is here", async () => {
  const question = { nodeId: newId(), canvasId: newId(), kind: "input", requestId: newId(), conversationMode: "codex" };
  phone.push({ ...question, userId: anna.id });
  const told = { id: question.requestId, accountId: anna.id, kind: "input" };
  await vi.waitFor(async () => expect(await api.notifications.listAccounts()).toMatchObject([told]));
});

test("a tapped push opens its card in its account, and nothing for cards and accounts that are gone", async () => {
  const { id: canvasId } = await api.canvas.create("Ben's");
  const { nodeId } = await api.node.send({
    canvasId,
    parentId: null,
    content: "Hi",
    providerId: openAiProviderId,
    model: "gpt-6-luna",
  });
  await api.auth.switchAccount(anna.id);
  const opened = vi.fn();
  const push = { nodeId, canvasId, kind: "done", userId: ben.id };
  phone.push({ ...push, userId: "gone" }, "tapped");
  phone.push({ ...push, kind: "unknown" }, "tapped");
  phone.push({ ...push, nodeId: "gone" }, "tapped");
  phone.push(push, "tapped");
  await vi.waitFor(async () => {
    api.notifications.onOpen(opened);
    expect(opened).toHaveBeenCalled();
  });
  expect(opened.mock.calls).toEqual([[expect.objectContaining({ nodeId })]]);
});
