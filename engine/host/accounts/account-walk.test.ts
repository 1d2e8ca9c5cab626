import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { AuthService } from "#engine/backend/session/auth-service.ts";
import { decodeJwtPayload } from "#engine/backend/session/session-record.ts";
import { openAiProviderId } from "#engine/models/built-in/provider-table.ts";
import { wait } from "#engine/shared/async.ts";
import { lastAccountKey } from "#engine/store/storage/account-storage.ts";
import { seededRandom } from "#engine/store/testing/seeded-random.ts";
import { openWorld, type World } from "../testing/open-world.ts";
import { TestPhone } from "./testing/test-phone.ts";

// A secure storage that fails is asked again after a while, call by call.
vi.mock("#engine/shared/async.ts", async (original) => {
  const real = await original<typeof import("#engine/shared/async.ts")>();
  return { ...real, wait: (milliseconds: number) => real.wait(milliseconds / 200) };
});

let world: World;
let phone: TestPhone;
beforeAll(async () => {
  world = await openWorld();
  world.network.faults.add({ match: { host: "backend" }, delayMs: 3 });
  vi.spyOn(console, "warn").mockReturnValue();
});
afterAll(() => world.network.close());
afterEach(() => {
  phone.remove();
  vi.useRealTimers();
});

const activeUserId = async (): Promise<string> => {
  const active = (await api.auth.accounts()).find((account) => account.active);
  if (!active) throw new Error("Nobody is signed in");
  return active.userId;
};

/**
 * Three people share a phone. They write, switch, sign in and out and tap notices of each other, databases cannot be
 * opened, the secure storage fails, and the app is closed at any moment. All that is written names its author, and so
 * tells when it turns up with somebody else.
 */
test.each([1, 2, 3, 4])("no record of one account gets into another (walk %i)", async (seed) => {
  const random = seededRandom(seed);
  const chance = (share: number): boolean => random() < share;
  const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)] as Item;
  const people = await Promise.all([1, 2, 3].map(() => world.backend.auth.accounts.create()));
  /** The author of each canvas, by its id. */
  const authors = new Map<string, string>();
  const taps: object[] = [];
  const faults: string[] = [];
  const results = vi.spyOn(AuthService.prototype, "recordAuthResult").mockClear();
  let storageFailures = 0;
  phone = new TestPhone(world);
  phone.secureStoreFails = () => chance(storageFailures);

  /** As a screen of the interface works: with the API that was there when it opened. */
  const write = async (): Promise<void> => {
    const { canvas, node, provider } = api;
    const me = await activeUserId();
    await wait(5);
    const { id: canvasId } = await canvas.create();
    authors.set(canvasId, me);
    const model = (await provider.list()).find(({ id }) => id === openAiProviderId)?.models[0] ?? "";
    const question = { content: `Why do the tides rise? I am ${me}.`, providerId: openAiProviderId, model };
    const { nodeId } = await node.send({ canvasId, parentId: null, ...question });
    const conversationNotice = { id: `terminal:${nodeId}`, nodeId, canvasId, kind: "done" };
    taps.push({ userId: me, conversationNotice });
  };
  const look = async (): Promise<void> => {
    const { canvas } = api;
    const me = await activeUserId();
    const own = [...authors].flatMap(([id, author]) => (author === me ? [id] : []));
    const shown = new Set((await canvas.list()).map(({ id }) => id));
    for (const id of own) if (!shown.has(id)) faults.push(`${me} misses a canvas`);
    for (const id of shown) if ((authors.get(id) ?? me) !== me) faults.push(`${me} sees another's canvas`);
  };
  const switchAccount = async (): Promise<void> => {
    const { auth } = api;
    const accounts = await auth.accounts();
    if (accounts.length > 0) await auth.switchAccount(pick(accounts).userId);
  };
  const signIn = (): Promise<unknown> => phone.signIn(pick(people), "add-account");
  const restart = async (): Promise<void> => {
    if (chance(0.5)) phone.lockedDatabases.add(`mossferry_account_${pick(people).id.replaceAll("-", "")}`);
    // The phone may clear what a page keeps.
    if (chance(0.5)) localStorage.setItem(lastAccountKey, "");
    await phone.start().catch(() => {
      phone.lockedDatabases.clear();
      return phone.start();
    });
  };
  const shakeStorage = (): void => {
    storageFailures = storageFailures > 0 ? 0 : pick([0.6, 0.8, 1]);
  };
  const actions: readonly (() => unknown)[] = [
    write,
    write,
    look,
    look,
    switchAccount,
    switchAccount,
    switchAccount,
    signIn,
    signIn,
    () => api.auth.signOut(),
    () => chance(0.3) && api.auth.forgetAccount(pick(people).id),
    () => taps.length > 0 && phone.tap({ id: Math.floor(random() * 1e9), extra: pick(taps) }),
    () => vi.advanceTimersByTime(30_000),
    () => phone.setActive(chance(0.6)),
    () => phone.lockedDatabases.clear(),
    shakeStorage,
    shakeStorage,
  ];

  await phone.start();
  await signIn();
  for (let step = 0; step < 60; step += 1) {
    if (chance(0.08)) await restart();
    const action = Promise.resolve()
      .then(pick(actions))
      .catch(() => undefined);
    await (chance(0.5) ? action : wait(random() * 20));
  }

  phone.lockedDatabases.clear();
  storageFailures = 0;
  await phone.start();
  for (const { id } of people) {
    await phone.signIn({ id }, "add-account");
    expect(await activeUserId()).toBe(id);
    await api.sync.now();
    await look();
    const canvases = await api.canvas.list();
    const cards = await Promise.all(canvases.map((canvas) => api.node.tree(canvas.id)));
    if (cards.flat().some(({ userMessage }) => !userMessage.includes(id))) faults.push(`${id} has another's card`);
  }
  for (const { method, url, headers, body } of world.network.faults.received()) {
    const sender = decodeJwtPayload(headers.authorization ?? "")?.sub;
    const isForeign = people.some(({ id }) => sender && id !== sender && (url + body).includes(id));
    if (isForeign) faults.push(`Another's words in ${method} ${url} of ${sender}`);
  }
  for (const [{ message }] of results.mock.calls) if (message.includes("已取消登录")) faults.push(message);
  expect(faults).toEqual([]);
});
