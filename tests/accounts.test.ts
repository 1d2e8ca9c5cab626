/*
 * Runs the whole app on emulated phones against an emulated backend, to show that a lost network
 * loses nothing and that two accounts on one phone stay apart. The first test compares a phone
 * with a second one that has just signed in. The second test walks through events in a random
 * order: `shown` and `hidden` follow which account is on screen, and the `ends` of each owner
 * collects what the cards should have come to. After each event the page is read and compared with
 * these. At the end come the files, the cloud's rows and the tokens.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openAiProviderId } from "#engine/models/built-in/provider-table.ts";
import { backendAnonKey } from "#engine/shared/build-settings.ts";
import { seededRandom } from "#engine/store/testing/seeded-random.ts";
import { openWorld, type Person, type World } from "./whole-app.ts";

let world: World;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world.close());

test("a network that is lost in the middle of an answer and of a sync costs nothing that was there", async () => {
  const { email } = await world.backend.auth.accounts.create();
  const phone = await world.openPhone();
  const { page } = phone;
  // The clock is installed before the restart, so that the app starts under it. Then `fastForward`
  // sets off timers a minute away without the wait.
  await page.clock.install();
  await phone.restart();
  await phone.signIn(email);
  const setOnline = (online: boolean) => page.evaluate((next) => window.emulatedPhone.setOnline(next), online);

  world.network.faults.add({ match: { path: "/openai/responses" }, times: 1, cutAfterBytes: 10_000 });
  const canvasId = await page.evaluate(async () => {
    // The first piece of the answer already takes the phone offline, so the loss falls into a
    // running answer.
    api.events.onNodeDelta(() => window.emulatedPhone.setOnline(false));
    return (await api.canvas.create("Crossing")).id;
  });
  const question = { canvasId, parentId: null, content: "Count to 500" };
  const { card } = await phone.ask({ ...question, providerId: openAiProviderId, model: "gpt-6-luna" });
  // What had arrived stays: the card ends as an error, but still holds the beginning of the count.
  expect(card).toMatchObject({ status: "error", assistantMessage: expect.stringMatching(/^1 2 3 4 5 /) });
  await page.evaluate(() => api.canvas.create("Written at sea"));

  // What the next sync writes gets through, but no answer comes back.
  const creation = { method: "POST", path: "/rest/v1/canvases" };
  // The phone goes offline while its write is on the way, so it cannot know that the backend has
  // the canvas and has to send it again. A canvas created twice would show in the comparisons
  // below.
  world.network.faults.add({ match: creation, times: 1, before: () => setOnline(false), drop: "after" });
  await setOnline(true);
  await page.clock.fastForward(60_000);
  // Being offline again proves that the fault was met. Without this check the test could pass
  // although no sync had lost its answer.
  await expect.poll(() => page.evaluate(() => navigator.onLine)).toBe(false);
  await setOnline(true);
  await page.clock.fastForward(60_000);

  const other = await world.openPhone();
  await other.signIn(email);
  // An array has to match in length as well, so a third canvas or a second card fails here. The
  // card is compared with the one that the first phone returned, broken answer included.
  await expect.poll(() => other.workspace()).toMatchObject([{ title: "Written at sea" }, { cards: [card] }]);
  expect(await other.workspace()).toEqual(await phone.workspace());
});

interface Owner extends Person {
  /** Stands in all that they write, and nowhere else. */
  readonly word: string;
  /**
   * Made of the word and the account's id, as in `sk-heron-<id>`, so that it can be looked for in
   * the phone's files.
   */
  readonly key: string;
  /** How each of their cards ended, by its id. */
  readonly ends: Record<string, "done" | "error">;
}

const createOwner = async (word: string): Promise<Owner> => {
  const person = await world.backend.auth.accounts.create();
  return { ...person, word, key: `sk-${word}-${person.id}`, ends: {} };
};

/** Asks a model with the owner's key, on a new canvas. The page holds the card's id, and hears of its end. */
const write = (page: Page, owner: Owner, content: string) =>
  page.evaluateHandle(
    async ({ word, key, content }) => {
      // This function runs in the page and sees nothing of the test's scope, so what it needs is
      // either written here or passed in.
      const baseUrl = "https://models.mossferry.test/moonshot/v1";
      const model = "kimi-k3.1-pro";
      // The first message of an account saves a provider under the owner's word and key. Later
      // messages find that one, as managed providers are passed over.
      const provider =
        (await api.provider.list()).find(({ managed }) => !managed) ??
        (await api.provider.save({ type: "openai-compatible", name: word, baseUrl, apiKey: key, models: [model] }));
      const { id: canvasId } = await api.canvas.create(word);
      const { nodeId } = await api.node.send({ canvasId, parentId: null, content, providerId: provider.id, model });
      // Listening begins after the card was sent. No end is missed, because the test holds back
      // the model's answers until `finishAnswers`.
      const ended = new Promise<void>((resolve) => {
        for (const on of [api.events.onNodeDone, api.events.onNodeError])
          on((end) => end.nodeId === nodeId && resolve());
      });
      // The promise is wrapped in an object, since a bare one would be awaited before the handle
      // comes back, and the message would no longer be in flight.
      return { nodeId, ended };
    },
    { ...owner, content },
  );

/** All that `api` tells of whoever is on screen. */
const readAll = (page: Page) =>
  page.evaluate(async () => {
    const canvases = await api.canvas.list();
    const cards = (await Promise.all(canvases.map(({ id }) => api.node.tree(id)))).flat();
    const more = [api.settings.get(), api.provider.list(), api.node.completionSummary()];
    const { error: syncError } = await api.sync.now();
    const { email } = await api.auth.status();
    // All in one string, so that a single search for the other owner's word covers canvases,
    // cards, settings and providers.
    const text = JSON.stringify([canvases, cards, await Promise.all(more)]);
    return { email, syncError, ends: Object.fromEntries(cards.map(({ id, status }) => [id, status])), text };
  });

/** Runs in the page. After a start that asks for it, the workspace on screen is the last one that can be read. */
const lockOtherWorkspaces = (): void => {
  if (sessionStorage.getItem("lock") === null) return;
  // Removed at once, so that the lock holds for this start and the next one is normal again.
  sessionStorage.removeItem("lock");
  const { defineProperty } = Object;
  // The definition of the global `api` is the signal: from then on database queries are made to
  // fail. Other definitions pass through unchanged.
  Object.defineProperty = (target, name, property) => {
    if (name === "api" && Object.is(target, globalThis)) {
      window.emulatedPhone.addRule({ plugin: "CapacitorSQLite", method: "query", fail: { message: "Disk error" } });
    }
    return defineProperty(target, name, property);
  };
};

/** The cloud's rows of an account, as text. */
const rowsOf = async ({ id }: Person): Promise<string> => {
  const tables = ["canvases", "nodes", "providers", "provider_secrets", "memories", "settings"];
  // Each row becomes text, because tables with different columns could not be joined by `union
  // all`. One parameter serves all the selects.
  const select = tables.map((table) => `select to_jsonb(${table})::text as row from ${table} where user_id = $1`);
  const { rows } = await world.backend.database.asService((sql) => sql.query(select.join(" union all "), [id]));
  return JSON.stringify(rows);
};

// The seed decides the order of the events and the branches within a sign-out.
test.for([1, 2])("two accounts never mix, in whatever order things happen (%i)", async (seed) => {
  const random = seededRandom(seed);
  // `shown` is the account on screen. Whatever changes the screen must also swap the two, or the
  // checks after it compare with the wrong owner.
  let [shown, hidden] = [await createOwner("heron"), await createOwner("tern")];
  const owners = [shown, hidden];
  const phone = await world.openPhone();
  const { page } = phone;
  await page.addInitScript(lockOtherWorkspaces);

  // No model answers before `finishAnswers`.
  const { faults } = world.network;
  let answers = Promise.withResolvers<void>();
  const inFlight: { owner: Owner; nodeId: string; turn: Awaited<ReturnType<typeof write>> }[] = [];
  faults.clear();
  // The gate is read anew for each request, since `finishAnswers` puts another in its place.
  faults.add({ match: { path: "/moonshot/" }, before: () => answers.promise });

  const send = async (): Promise<string> => {
    // The random id tells this request from earlier ones. Once it was received, the message is
    // truly in flight and the event may happen.
    const content = `Repeat after me: a ${shown.word} in the reeds, ${crypto.randomUUID()}`;
    const turn = await write(page, shown, content);
    await expect
      .poll(() => faults.received({ path: "/moonshot/" }).some(({ body }) => body.includes(content)))
      .toBe(true);
    const nodeId = await turn.evaluate((sent) => sent.nodeId);
    inFlight.push({ owner: shown, nodeId, turn });
    return nodeId;
  };
  const finishAnswers = async (): Promise<void> => {
    answers.resolve();
    // `splice(0)` empties the list and hands over what was in it, so no card is waited for twice.
    for (const { owner, nodeId, turn } of inFlight.splice(0)) {
      await turn.evaluate(({ ended }) => ended);
      owner.ends[nodeId] = "done";
    }
    answers = Promise.withResolvers();
  };
  const restart = async (): Promise<void> => {
    await phone.restart();
    // A restart breaks off what is in flight, so these cards are expected to end as errors. They
    // must leave the list: their handles belong to the page that is gone.
    for (const { owner, nodeId } of inFlight.splice(0)) owner.ends[nodeId] = "error";
  };
  const switchAccount = async (): Promise<void> => {
    await page.evaluate((id) => api.auth.switchAccount(id), hidden.id);
    // Reached only if the switch succeeded. After a failed one the names stay, as the screen
    // should.
    [shown, hidden] = [hidden, shown];
  };
  const failToSwitch = async (message: string): Promise<void> => {
    await expect(switchAccount()).rejects.toThrow(message);
    await page.evaluate(() => window.emulatedPhone.clearRules());
  };
  const expectOpened = async (nodeId: string): Promise<void> => {
    // The app has changed the account by itself here, so only the names are swapped before the
    // wait for the card.
    [shown, hidden] = [hidden, shown];
    await page.locator(`.react-flow__node[data-id="${nodeId}"]`).waitFor();
  };

  const events: Readonly<Record<string, () => Promise<unknown>>> = {
    "a restart": restart,
    "a switch": switchAccount,
    "an expired session": async () => world.backend.auth.expireTokens(shown),
    "a switch that cannot be stored": async () => {
      const locked = { plugin: "SecureStorage", method: "internalSetItem", fail: { message: "The phone is locked" } };
      await page.evaluate((rule) => window.emulatedPhone.addRule(rule), locked);
      await failToSwitch("The phone is locked");
    },
    "a switch to a workspace that does not open": async () => {
      await page.evaluate(() => sessionStorage.setItem("lock", ""));
      await restart();
      // Sent after the restart, so it is in flight while the switch fails, and has to end as done.
      // In a busy round the message before it ends as an error.
      await send();
      await failToSwitch("Disk error");
    },
    "a sign-out": async () => {
      await page.evaluate(() => api.auth.signOut());
      if (random() < 0.5) await restart();
      // Signing out does not move to the other account: it is still listed, but not active.
      expect(await page.evaluate(() => api.auth.accounts())).toMatchObject([{ userId: hidden.id, active: false }]);
      if (random() < 0.5) return phone.signIn(shown.email);
      await switchAccount();
      // With heron on screen: heron signs out, the switch shows tern, and `hidden` is now heron,
      // who signs in again and comes back on screen. Hence the second swap.
      await phone.signIn(hidden.email, "add-account");
      [shown, hidden] = [hidden, shown];
    },
    "a toast of the other account": async () => {
      const nodeId = await send();
      await switchAccount();
      await finishAnswers();
      // After the switch the sender is `hidden`, so the toast has to carry that account's id.
      const toast = { accountId: hidden.id, id: `terminal:${nodeId}` };
      const toasts = () => page.evaluate(() => api.notifications.listAccounts());
      await expect.poll(toasts).toContainEqual(expect.objectContaining(toast));
      await page.evaluate(({ accountId, id }) => api.notifications.actOnAccount(accountId, id, true), toast);
      await expectOpened(nodeId);
    },
    "a notification of the other account": async () => {
      const nodeId = await send();
      await switchAccount();
      await page.evaluate(() => {
        window.emulatedPhone.allowNotifications("granted");
        window.emulatedPhone.setActive(false);
      });
      await finishAnswers();
      const id = await page.waitForFunction(
        (card) => window.emulatedPhone.notifications().find(({ extra }) => JSON.stringify(extra).includes(card))?.id,
        nodeId,
      );
      await id.evaluate((found) => window.emulatedPhone.tapNotification(found ?? 0));
      await expectOpened(nodeId);
    },
  };
  // Each of them once in peace, and once with a message in flight.
  const walk = Object.entries(events)
    .flatMap(([name, happen]) => [false, true].map((busy) => ({ name, happen, busy, place: random() })))
    .toSorted((one, other) => one.place - other.place);
  // Two of these in a row lead back to the start, and each sends a message first. So both accounts
  // have written before the walk begins, and there is something that could mix.
  const toOther = { name: "a switch", happen: switchAccount, busy: true };

  // The last to sign in is on screen, so `hidden` comes first.
  await phone.signIn(hidden.email);
  await phone.signIn(shown.email, "add-account");
  // Eight events, each in two ways, and four switches around them make twenty rounds.
  for (const { name, happen, busy } of [toOther, toOther, ...walk, toOther, toOther]) {
    if (busy) await send();
    await happen();
    await finishAnswers();
    const { text, ...seen } = await readAll(page);
    // `ends` has to be equal as a whole: a card too many fails as much as a missing one.
    expect({ ...seen, isMixed: text.includes(hidden.word) }, `after ${name}`).toEqual({
      email: shown.email,
      ends: shown.ends,
      syncError: null,
      isMixed: false,
    });
  }
  expect(phone.printed.filter((line) => line.startsWith("Uncaught"))).toEqual([]);

  const files = [...(await phone.files())];
  const wordsIn = (text: string): readonly string[] => owners.flatMap(({ word }) => (text.includes(word) ? word : []));
  const databases = files.flatMap(([name, text]) => (name.endsWith(".db") ? [wordsIn(text)] : []));
  // Exactly two databases, with one word each. A mixed one would give both words, an empty one
  // none.
  expect(databases.toSorted()).toEqual([["heron"], ["tern"]]);
  expect((await Promise.all(owners.map(rowsOf))).map(wordsIn)).toEqual([["heron"], ["tern"]]);

  const sent = faults
    .received({ host: "backend" })
    .flatMap(({ headers, body }) => [
      headers.authorization?.replace("Bearer ", ""),
      new URLSearchParams(body).get("refresh_token"),
    ]);
  // The anon key comes from the build and belongs to no account, so it is not looked for.
  const tokens = [...new Set(sent)].filter((token) => token && token !== backendAnonKey);
  const vault = new Map(files).get("secure-storage.json");
  const openFiles = files.filter(([, text]) => text !== vault);
  const inTheOpen = JSON.stringify([openFiles, phone.printed, await phone.pageStorage()]);
  // More than one token for each owner must have been found, or the search below would prove
  // little.
  expect(tokens.length).toBeGreaterThan(owners.length);
  // Each key has to be in the secure storage, and in no other file, printed line or page storage.
  for (const { key } of owners) expect([vault?.includes(key), inTheOpen.includes(key)]).toEqual([true, false]);
  expect(tokens.filter((token) => inTheOpen.includes(token ?? ""))).toEqual([]);
});
