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
  await page.clock.install();
  await phone.restart();
  await phone.signIn(email);
  const setOnline = (online: boolean) => page.evaluate((next) => window.emulatedPhone.setOnline(next), online);

  world.network.faults.add({ match: { path: "/openai/responses" }, times: 1, cutAfterBytes: 10_000 });
  const canvasId = await page.evaluate(async () => {
    api.events.onNodeDelta(() => window.emulatedPhone.setOnline(false));
    return (await api.canvas.create("Crossing")).id;
  });
  const question = { canvasId, parentId: null, content: "Count to 500" };
  const { card } = await phone.ask({ ...question, providerId: openAiProviderId, model: "gpt-6-luna" });
  expect(card).toMatchObject({ status: "error", assistantMessage: expect.stringMatching(/^1 2 3 4 5 /) });
  await page.evaluate(() => api.canvas.create("Written at sea"));

  // What the next sync writes gets through, but no answer comes back.
  const creation = { method: "POST", path: "/rest/v1/canvases" };
  world.network.faults.add({ match: creation, times: 1, before: () => setOnline(false), drop: "after" });
  await setOnline(true);
  await page.clock.fastForward(60_000);
  await expect.poll(() => page.evaluate(() => navigator.onLine)).toBe(false);
  await setOnline(true);
  await page.clock.fastForward(60_000);

  const other = await world.openPhone();
  await other.signIn(email);
  await expect.poll(() => other.workspace()).toMatchObject([{ title: "Written at sea" }, { cards: [card] }]);
  expect(await other.workspace()).toEqual(await phone.workspace());
});

interface Owner extends Person {
  /** Stands in all that they write, and nowhere else. */
  readonly word: string;
  readonly key: string;
}

const createOwner = async (word: string): Promise<Owner> => {
  const person = await world.backend.auth.accounts.create();
  return { ...person, word, key: `sk-${word}-${person.id}` };
};

/** Asks a model with the owner's key, on a new canvas. Nobody waits for the answer. */
const write = (page: Page, owner: Owner): Promise<unknown> =>
  page.evaluate(async ({ word, key }) => {
    const baseUrl = "https://models.mossferry.test/moonshot/v1";
    const model = "kimi-k3.1-pro";
    const provider =
      (await api.provider.list()).find(({ managed }) => !managed) ??
      (await api.provider.save({ type: "openai-compatible", name: word, baseUrl, apiKey: key, models: [model] }));
    const { id: canvasId } = await api.canvas.create();
    const content = `Repeat after me: a ${word} in the reeds`;
    return await api.node.send({ canvasId, parentId: null, content, providerId: provider.id, model });
  }, owner);

/** All that `api` tells of whoever is on screen. */
const readAll = (page: Page) =>
  page.evaluate(async () => {
    const canvases = await api.canvas.list();
    const cards = await Promise.all(canvases.map(({ id }) => api.node.tree(id)));
    const more = [api.settings.get(), api.provider.list(), api.node.completionSummary(), api.sync.now()];
    return { canvases: canvases.length, text: JSON.stringify([canvases, cards, await Promise.all(more)]) };
  });

/** The cloud's rows of an account, as text. */
const rowsOf = async ({ id }: Person): Promise<string> => {
  const tables = ["canvases", "nodes", "providers", "provider_secrets", "memories", "settings"];
  const select = tables.map((table) => `select to_jsonb(${table})::text as row from ${table} where user_id = $1`);
  const { rows } = await world.backend.database.asService((sql) => sql.query(select.join(" union all "), [id]));
  return JSON.stringify(rows);
};

test.each([1, 2])("two accounts on one phone never mix, in whatever order things happen (%i)", async (seed) => {
  const random = seededRandom(seed);
  let [shown, hidden] = [await createOwner("heron"), await createOwner("tern")];
  const owners = [shown, hidden];
  const written = new Map(owners.map(({ word }) => [word, 0]));
  const phone = await world.openPhone();
  const { page } = phone;

  const signInBoth = async (): Promise<void> => {
    await phone.signIn(hidden.email);
    await phone.signIn(shown.email, "add-account");
  };
  const writeOne = async (): Promise<void> => {
    await write(page, shown);
    written.set(shown.word, (written.get(shown.word) ?? 0) + 1);
  };
  const switchToHidden = (): Promise<string> =>
    page.evaluate((id) => api.auth.switchAccount(id).then(String, ({ message }) => message), hidden.id);

  const events: Readonly<Record<string, () => Promise<unknown>>> = {
    "a message": writeOne,
    "a restart": () => phone.restart(),
    "an expired session": async () => world.backend.auth.expireTokens(shown),
    "a switch": async () => {
      await switchToHidden();
      [shown, hidden] = [hidden, shown];
    },
    "a switch that fails": async () => {
      const locked = { plugin: "SecureStorage", method: "internalSetItem", fail: { message: "The phone is locked" } };
      await page.evaluate((rule) => window.emulatedPhone.addRule(rule), locked);
      expect(await switchToHidden()).toContain("The phone is locked");
      await page.evaluate(() => window.emulatedPhone.clearRules());
    },
    "a sign-out": async () => {
      await page.evaluate(() => api.auth.signOut());
      if (random() < 0.5) [shown, hidden] = [hidden, shown];
      await signInBoth();
    },
    "a notice of the other account": async () => {
      await writeOne();
      await switchToHidden();
      await expect.poll(() => page.evaluate(() => api.notifications.listAccounts())).not.toEqual([]);
      await page.evaluate(async () => {
        for (const { accountId, id } of await api.notifications.listAccounts()) {
          await api.notifications.actOnAccount(accountId, id, true);
        }
      });
    },
  };

  await signInBoth();
  await writeOne();
  await events["a switch"]?.();
  await writeOne();
  for (let round = 0; round < 2; round += 1) {
    for (const [name, happen] of Object.entries(events).toSorted(() => random() - 0.5)) {
      await happen();
      const { canvases, text } = await readAll(page);
      expect([canvases, text.includes(hidden.word)], `after ${name}`).toEqual([written.get(shown.word), false]);
    }
  }

  const files = [...(await phone.files())];
  const wordsIn = (text: string): readonly string[] => owners.flatMap(({ word }) => (text.includes(word) ? word : []));
  const databases = files.flatMap(([name, text]) => (name.endsWith(".db") ? [wordsIn(text)] : []));
  expect(databases.toSorted()).toEqual([["heron"], ["tern"]]);
  expect((await Promise.all(owners.map(rowsOf))).map(wordsIn)).toEqual([["heron"], ["tern"]]);

  const sent = world.network.faults
    .received({ host: "backend" })
    .flatMap(({ headers, body }) => [
      headers.authorization?.replace("Bearer ", ""),
      new URLSearchParams(body).get("refresh_token"),
    ]);
  const tokens = [...new Set(sent)].filter((token) => token && token !== backendAnonKey);
  const [vault, ...openFiles] = files.toSorted(([name]) => (name === "secure-storage.json" ? -1 : 1));
  const inTheOpen = JSON.stringify([openFiles, phone.printed, await phone.pageStorage()]);
  console.log(
    tokens.length,
    tokens.map((t) => t?.slice(0, 10)),
  );
  for (const { key } of owners) expect([vault?.[1].includes(key), inTheOpen.includes(key)]).toEqual([true, false]);
  expect(tokens.filter((token) => inTheOpen.includes(token ?? ""))).toEqual([]);
});
