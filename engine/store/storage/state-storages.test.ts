/*
 * Holds the SQLite storage and the object database storage to the same promises by running each
 * test once per entry of a device table. A device hides how a database is opened again, made to
 * fail and dumped, so the tests know only the StateStorage interface. The last test puts a
 * WorkspaceRepository and a key vault on top, to follow API keys through a failed save. The fake
 * IndexedDB import supplies the browser globals that the second device uses and patches.
 */
import "fake-indexeddb/auto";
import { afterEach, expect, test, vi } from "vitest";
import { openTestDatabases } from "#emulators/phone/testing/open-sqlite.ts";
import { requestToPromise } from "#engine/platform/object-database.ts";
import { createMemorySecureStore } from "#engine/platform/secure-store.ts";
import { ProviderKeyVault } from "../provider-key-vault.ts";
import { emptyWorkspaceState, type WorkspaceState } from "../records/workspace-state.ts";
import type { StateStorage } from "../repository/state-storage.ts";
import { WorkspaceRepository } from "../repository/workspace-repository.ts";
import { IndexedDbStateStorage } from "./indexeddb-state-storage.ts";
import { SqliteStateStorage } from "./sqlite-state-storage.ts";
import { recordListNames } from "./stored-records.ts";
import { sampleCard, sampleWorkspace } from "./testing/sample-workspace.ts";

interface Device {
  /** Opens the same database again, as the next start of the app does. */
  readonly open: () => Promise<StateStorage>;
  /** Makes the next write fail halfway. */
  readonly failNextWrite: () => void;
  /** Everything that lies in the database. */
  readonly dump: () => Promise<string>;
}

/**
 * Gives each object database a name of its own, since databases of one name would share their
 * content between tests.
 */
let databases = 0;

const devices: readonly [string, () => Promise<Device>][] = [
  [
    "SQLite",
    async () => {
      const connection = await openTestDatabases().open("mossferry");
      const executeSet = vi.spyOn(connection, "executeSet");
      return {
        // A restart needs a storage without memory of the last one, which open would return for
        // the same connection.
        open: () => SqliteStateStorage.initialize(connection),
        failNextWrite: () =>
          executeSet.mockImplementationOnce((statements) => {
            // The spy has to go first, or the call below would reach it again instead of the real
            // executeSet.
            executeSet.mockRestore();
            // The failing statement comes last, so the real ones stand before it in the same set
            // and must be undone with it.
            return connection.executeSet([...statements, { statement: "INSERT INTO nowhere VALUES (1)", values: [] }]);
          }),
        dump: async () => {
          const tables = [...recordListNames, "settings", "app_metadata"];
          return JSON.stringify(await Promise.all(tables.map((table) => connection.query(`SELECT * FROM ${table}`))));
        },
      };
    },
  ],
  [
    "object database",
    async () => {
      databases += 1;
      const name = `workspace-${databases}`;
      return {
        open: () => IndexedDbStateStorage.open(name),
        failNextWrite: () => {
          // Keeps the real put, which the first write still needs once the prototype is patched.
          const { put } = IDBObjectStore.prototype;
          let puts = 0;
          // A plain function, because put needs the object store that it was called on as its
          // this.
          const failing = vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(function (
            this: IDBObjectStore,
            value,
            key,
          ) {
            puts += 1;
            // Lets the first put through and fails the second. A save with a single put would
            // succeed and leave the failure to a later one.
            if (puts === 1) return put.call(this, value, key);
            failing.mockRestore();
            throw new DOMException("The disk is full", "QuotaExceededError");
          });
        },
        // Expects that the storage was opened before: opening an unknown name would create a
        // database without the "state" store, and the transaction would throw.
        dump: async () => {
          const database = await requestToPromise(indexedDB.open(name));
          return JSON.stringify(await requestToPromise(database.transaction("state").objectStore("state").getAll()));
        },
      };
    },
  ],
];

// The put spy sits on a prototype that all tests share, so one that never fired must not reach the
// next test.
afterEach(() => vi.restoreAllMocks());

test.each(devices)("%s: a workspace comes back as it was saved", async (_, createDevice) => {
  const { open } = await createDevice();
  const storage = await open();
  const empty = await storage.load();
  expect(empty).toEqual(emptyWorkspaceState());
  await storage.save(empty, sampleWorkspace());
  // Loads through a newly opened storage, so the state has to come from the database and not from
  // the object that saved it.
  expect(await (await open()).load()).toEqual(sampleWorkspace());
});

/**
 * Touches each kind of write at once: a card removed and one added, a list emptied, a setting and
 * a time changed. The new card is created at 12, after the remaining one at 11, so the order
 * matches what load returns.
 */
const changed = (state: WorkspaceState): WorkspaceState => ({
  ...state,
  nodes: [...state.nodes.slice(1), sampleCard("third", { createdAt: 12 })],
  memories: [],
  settings: { ...state.settings, theme: "light" },
  lastMutationAt: 30,
});

test.each(devices)("%s: saves follow each other, and a failed one leaves no trace", async (_, createDevice) => {
  const { open, failNextWrite } = await createDevice();
  const storage = await open();
  const first = sampleWorkspace();
  await storage.save(await storage.load(), first);
  failNextWrite();
  await expect(storage.save(first, changed(first))).rejects.toThrow();
  expect(await (await open()).load()).toEqual(first);
  const second = changed(first);
  // Saves on the storage that has just failed, again with the first state as the previous one. A
  // storage that took the failed save for done would miss the difference here.
  await storage.save(first, second);
  expect(await (await open()).load()).toEqual(second);
});

test.each(devices)("%s: an API key stays in the vault, and none is left of a failed save", async (_, createDevice) => {
  const { open, failNextWrite, dump } = await createDevice();
  const secureStore = createMemorySecureStore();
  // Each start gets a new repository and a new vault over the same secure store, so a key can only
  // come from there.
  const restart = async () => WorkspaceRepository.open({ storage: await open() }, new ProviderKeyVault(secureStore));
  const request = { type: "openai", name: "Mine", baseUrl: null, models: ["m"] } as const;

  const repository = await restart();
  const { id } = await repository.saveProvider({ ...request, apiKey: "sk-first" });
  failNextWrite();
  await expect(repository.saveProvider({ ...request, id, apiKey: "sk-second" })).rejects.toThrow();
  expect(await dump()).not.toMatch(/sk-(?:first|second)/);
  // One key is left: that of the failed save was taken away again, and the earlier one was not
  // lost with it.
  expect(await secureStore.keys()).toHaveLength(1);
  expect((await (await restart()).getProviderConfig(id))?.apiKey).toBe("sk-first");
});
