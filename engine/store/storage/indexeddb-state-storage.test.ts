import "fake-indexeddb/auto";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ObjectDatabase, requestToPromise } from "#engine/platform/object-database.ts";
import { defaultSettings } from "../records/settings.ts";
import { interruptedTurnError } from "../records/unfinished-turns.ts";
import type { WorkspaceState } from "../records/workspace-state.ts";
import { IndexedDbStateStorage } from "./indexeddb-state-storage.ts";
import { accountId, sampleCard, sampleWorkspace } from "./testing/sample-workspace.ts";

/**
 * A database outlasts the test that made it, so the count gives each test a name of its own:
 * browser-1, browser-2 and so on.
 */
let databases = 0;
let name = "";
let storage: IndexedDbStateStorage;

beforeEach(async () => {
  databases += 1;
  name = `browser-${databases}`;
  storage = await IndexedDbStateStorage.open(name);
});

// The spies sit on IDBObjectStore.prototype, which all stores share. Left in place, they would
// reach into the tests that follow.
afterEach(() => vi.restoreAllMocks());

/** A page of an earlier version: it loads one value at its start and writes all it knows at every save. */
const openOlderPage = () => {
  // The storage opened in beforeEach has already created the store "state", so there is nothing to
  // upgrade here.
  const database = new ObjectDatabase({ name, upgrade: () => undefined, openFailure: "" });
  const use = <Result>(call: (store: IDBObjectStore) => IDBRequest<Result>): Promise<Result> =>
    database.transaction("state", "readwrite", (transaction) =>
      requestToPromise(call(transaction.objectStore("state"))),
    );
  return {
    load: (): Promise<WorkspaceState> => use((store) => store.get("current")),
    save: (state: WorkspaceState) => use((store) => store.put(state, "current")),
  };
};

test("takes over the workspace of an earlier version", async () => {
  const older = openOlderPage();
  // Without updatedAt, the card is expected to take its createdAt, 12. It also repeats the id
  // "third", and the later of the two is the one that stays; the null among the nodes is dropped.
  const { updatedAt: _, ...undated } = sampleCard("third", { createdAt: 12 });
  const { desktopCodexNotificationsEnabled: __, ...settings } = sampleWorkspace().settings;
  const stored = { ...sampleWorkspace(), settings: { ...settings, desktopConversationNotificationsEnabled: false } };
  const twice = [sampleCard("third"), undated];
  await older.save({ ...stored, nodes: [...stored.nodes, ...twice, null] } as unknown as WorkspaceState);
  // No load or save has made entries yet, so the owner is read from the value under "current".
  expect(await storage.readOwner()).toBe(accountId);

  const loaded = await storage.load();
  expect(loaded).toEqual({
    ...stored,
    nodes: [...stored.nodes, { ...undated, updatedAt: 12 }],
    settings: { ...stored.settings, desktopCodexNotificationsEnabled: false },
  });
  const next = { ...loaded, nodes: loaded.nodes.slice(1), lastMutationAt: 30 };
  // The first put of this save is the one that empties "current". Its failure must undo the
  // transaction and leave the storage aware that no entries exist, so that the same save, tried
  // again, writes everything and not just the difference.
  vi.spyOn(IDBObjectStore.prototype, "put").mockImplementationOnce(() => {
    throw new DOMException("The disk is full", "QuotaExceededError");
  });
  await expect(storage.save(loaded, next)).rejects.toThrow("The disk is full");
  await storage.save(loaded, next);
  // A second instance remembers nothing of the first, so it shows what was really stored.
  const reopened = await IndexedDbStateStorage.open(name);
  expect(await reopened.load()).toEqual(next);
  expect(await reopened.readOwner()).toBe(accountId);
});

test("writes only what changed", async () => {
  const first = sampleWorkspace();
  await storage.save(await storage.load(), first);
  const put = vi.spyOn(IDBObjectStore.prototype, "put");
  // Records are compared by identity: the new object at index 1 is written, the untouched ones are
  // not. Records go before fields, hence the order of the keys below, and "current" is left alone
  // because the owner stays the same.
  await storage.save(first, { ...first, nodes: first.nodes.with(1, sampleCard("second")), lastMutationAt: 21 });
  expect(put.mock.calls.map(([, key]) => key)).toEqual([
    ["nodes", "second"],
    ["state", "lastMutationAt"],
  ]);
});

test("writes everything anew when the browser has dropped the database under the open page", async () => {
  const first = sampleWorkspace();
  await storage.save(await storage.load(), first);
  await requestToPromise(indexedDB.deleteDatabase(name));
  const second = { ...first, nodes: [...first.nodes, sampleCard("third", { createdAt: 12 })], lastMutationAt: 21 };
  // The difference from first would be just the third card and the clock. Creating the store again
  // marks the entries as empty, so the whole of second is written.
  await storage.save(first, second);
  const put = vi.spyOn(IDBObjectStore.prototype, "put");
  const third = { ...second, lastMutationAt: 22 };
  await storage.save(second, third);
  // One put, for lastMutationAt, shows that the whole write happened once and that saves go by
  // differences again.
  expect(put).toHaveBeenCalledTimes(1);
  expect(await (await IndexedDbStateStorage.open(name)).load()).toEqual(third);
});

test("an older page that opens later finds no one's data, and loses nothing", async () => {
  const first = sampleWorkspace();
  const beforeSignIn = { ...first, boundUserId: null };
  await storage.save(await storage.load(), beforeSignIn);
  // Only the owner changes here, and that alone must renew the empty workspace under "current";
  // otherwise an older page would find it bound to nobody.
  await storage.save(beforeSignIn, first);
  const older = openOlderPage();
  const found = await older.load();
  expect(found).toMatchObject({
    boundUserId: accountId,
    canvases: [],
    nodes: [],
    outbox: [],
    settings: defaultSettings,
  });
  const card = sampleCard("made there", { createdAt: 40, updatedAt: 40 });
  // This copy, dated 15, is no newer than the card in the entries, so the merge keeps the stored
  // one.
  const pulled = sampleCard("first", { assistantMessage: "An old copy", updatedAt: 15 });
  const outbox = [{ entity: "nodes", id: card.id, queuedAt: 40 }] as const;
  await older.save({ ...found, nodes: [pulled, card], outbox, lastMutationAt: 40 });

  const merged = { ...first, nodes: [...first.nodes, card], outbox: [...first.outbox, ...outbox], lastMutationAt: 40 };
  const loaded = await storage.load();
  expect(loaded).toEqual(merged);
  // Its next save comes before the first one here.
  await older.save({ ...found, nodes: [pulled, { ...card, updatedAt: 41 }], outbox, lastMutationAt: 41 });
  // The load took in "current" at clock 40, but it now stands at 41. The save therefore leaves it
  // in place, and the next load merges the card dated 41 over the one dated 40.
  await storage.save(loaded, { ...loaded, canvases: [...loaded.canvases], lastMutationAt: 50 });
  expect((await storage.load()).nodes.at(-1)).toMatchObject({ id: card.id, updatedAt: 41 });
});

test("an older page that was open all along and this one both keep their changes", async () => {
  const older = openOlderPage();
  // createdAt is the index, 0 to 4, which fixes the order in which the cards are read back.
  const common = {
    ...sampleWorkspace(),
    nodes: ["edited here", "edited there", "deleted here", "deleted there", "answered here"].map((id, createdAt) =>
      sampleCard(id, { status: id === "answered here" ? "streaming" : "done", createdAt }),
    ),
  };
  await older.save(common);
  const loaded = await storage.load();
  const here = {
    ...loaded,
    nodes: loaded.nodes
      .filter(({ id }) => id !== "deleted here")
      .map((node) =>
        node.id.endsWith("ed here")
          ? { ...node, assistantMessage: "New", status: "done" as const, updatedAt: 30 }
          : node,
      ),
    tombstones: [{ entity: "nodes", id: "deleted here", deletedAt: 31, queued: false }] as const,
    lastMutationAt: 31,
  };
  await storage.save(loaded, here);
  await older.save({
    ...common,
    nodes: common.nodes
      .filter(({ id }) => id !== "deleted there")
      .map((node) => {
        // This copy is later, 40 against 30, yet it must lose: a finished answer outlives a copy
        // whose turn was interrupted.
        if (node.id === "answered here")
          return { ...node, status: "error", error: interruptedTurnError, updatedAt: 40 };
        return node.id === "edited there" ? { ...node, assistantMessage: "Newer", updatedAt: 40 } : node;
      }),
    tombstones: [{ entity: "nodes", id: "deleted there", deletedAt: 41, queued: true }],
    settings: { ...common.settings, theme: "light", systemPrompt: "Be brief" },
    settingsUpdatedAt: { theme: 4, systemPrompt: 41 },
    lastMutationAt: 41,
  });

  const merged = await storage.load();
  expect(merged.nodes.map(({ id, status, assistantMessage }) => [id, status, assistantMessage])).toEqual([
    ["edited here", "done", "New"],
    ["edited there", "done", "Newer"],
    ["answered here", "done", "New"],
  ]);
  expect(merged.settings).toMatchObject({ theme: "dark", systemPrompt: "Be brief" });
  // Once the merged state is saved, "current" is empty again, so a further load must neither
  // change anything nor bring back a deleted card.
  await storage.save(merged, { ...merged, lastMutationAt: 50 });
  expect(await storage.load()).toEqual({ ...merged, lastMutationAt: 50 });
});

test("a canvas that an older page deleted stays while a card made here hangs on it", async () => {
  const older = openOlderPage();
  await older.save(sampleWorkspace());
  const loaded = await storage.load();
  await storage.save(loaded, { ...loaded, nodes: [...loaded.nodes, sampleCard("new", { updatedAt: 90 })] });
  const deleted = [
    ["nodes", "first"],
    ["nodes", "second"],
    ["canvases", "canvas"],
  ] as const;
  // The older page never knew the card "new", so no deletion names it. Cards are deleted before
  // canvases, and the canvas stays because that card still hangs on it.
  const tombstones = deleted.map(([entity, id]) => ({ entity, id, deletedAt: 80, queued: true }));
  await older.save({ ...sampleWorkspace(), canvases: [], nodes: [], tombstones, lastMutationAt: 80 });
  const merged = await storage.load();
  expect([...merged.canvases, ...merged.nodes].map(({ id }) => id)).toEqual(["canvas", "new"]);
});
