/*
 * Plays one day of use against storages that can be made to fail at a chosen call. An undisturbed
 * run first counts the calls, then the day is repeated once for each of them: one test lets that
 * single call fail and takes the step again, the other lets everything after it fail and starts
 * anew. Both run on a device with SQLite and on one with IndexedDB. `calls` and `fails` are shared
 * by all wrappers, so `prepare` must reset them before a run and a test sets its failure after
 * that.
 */
import "fake-indexeddb/auto";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openTestSecureStore } from "#emulators/phone/testing/open-secure-store.ts";
import { openTestDatabases } from "#emulators/phone/testing/open-sqlite.ts";
import { ObjectDatabase } from "#engine/platform/object-database.ts";
import type { Platform } from "#engine/platform/platform.ts";
import { createMemorySecureStore } from "#engine/platform/secure-store.ts";
import { newId } from "#engine/shared/identifiers.ts";
import { DeletionStager } from "./deletion-stager.ts";
import { ProviderKeyVault } from "./provider-key-vault.ts";
import { emptyWorkspaceState, type WorkspaceState } from "./records/workspace-state.ts";
import { WorkspaceRepository } from "./repository/workspace-repository.ts";
import { openAccountStorage } from "./storage/account-storage.ts";
import { SqliteStateStorage } from "./storage/sqlite-state-storage.ts";
import { accountId } from "./storage/testing/sample-workspace.ts";
import { sampleProvider } from "./testing/sample-records.ts";

/** The calls that reached the device's storages so far, and which of them fail. */
let calls = 0;
let fails: (call: number) => boolean = () => false;

/**
 * Counts before it checks, so the first call is number 1. It throws before the real method runs,
 * so a failing call leaves the storage as it was.
 */
const reach = (): void => {
  calls += 1;
  if (fails(calls)) throw new Error(`No answer to call ${calls}`);
};

/**
 * Takes an object's own enumerable methods and calls them without `this`, so it suits plain
 * objects of functions, not class instances. A failure arrives as a rejected promise.
 */
const reaching = <Methods extends object>(methods: Methods): Methods =>
  Object.fromEntries(
    Object.entries(methods).map(([name, method]) => [
      name,
      async (...values: unknown[]) => {
        reach();
        return method(...values);
      },
    ]),
  ) as Methods;

type Device = Pick<Platform, "openSqlite" | "secureStore">;

/**
 * `adoptLegacyKey` takes over an unversioned key only where `hasKey` is true; `prepare` stores
 * that key.
 */
const oldProvider = sampleProvider({ id: newId(), name: "Old", hasKey: true });
const oldWorkspace: WorkspaceState = { ...emptyWorkspaceState(), providers: [oldProvider] };

/** Devices on which an earlier version was in use. */
const devices: readonly [string, () => Promise<Device>][] = [
  [
    "phone",
    async () => {
      const databases = openTestDatabases();
      const storage = await SqliteStateStorage.initialize(await databases.open("mossferry"));
      await storage.save(await storage.load(), oldWorkspace);
      return {
        // Opening is not counted, but each call on the opened database is.
        openSqlite: async (name) => reaching(await databases.open(name)),
        secureStore: reaching(openTestSecureStore()),
      };
    },
  ],
  [
    "browser",
    async () => {
      // A new factory gives each run an empty database, while restarts within the run find the
      // same one again.
      vi.stubGlobal("indexedDB", new IDBFactory());
      const upgrade = (database: IDBDatabase) => void database.createObjectStore("state");
      const database = new ObjectDatabase({ name: "mossferry-mobile", upgrade, openFailure: "" });
      // This `put` already passes through the spy, which is harmless as `prepare` has turned
      // failures off and clears the count afterwards.
      await database.transaction("state", "readwrite", (transaction) => {
        transaction.objectStore("state").put(oldWorkspace, "current");
      });
      return { openSqlite: null, secureStore: reaching(createMemorySecureStore()) };
    },
  ],
];

beforeEach(() => {
  for (const name of ["get", "getAll", "put", "delete"] as const) {
    // The real method is taken before the spy replaces it; looked up later, it would be the spy
    // calling itself.
    const method: (...values: never[]) => IDBRequest = IDBObjectStore.prototype[name];
    vi.spyOn(IDBObjectStore.prototype, name).mockImplementation(function (this: IDBObjectStore, ...values: unknown[]) {
      reach();
      return method.apply(this, values as never[]);
    });
  }
});

afterEach(() => {
  // Without this the next `beforeEach` would take the spy for the real method.
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/**
 * Called again on the same device, this is a restart: storage, vault and repository are new
 * objects, and only what the device stored is carried over.
 */
const start = async (device: Device): Promise<WorkspaceRepository> =>
  WorkspaceRepository.open(await openAccountStorage(device, accountId), new ProviderKeyVault(device.secureStore));

/**
 * The order matters: failures of the previous run go off first, and the count returns to zero
 * last, because storing the old key is itself a counted call.
 */
const prepare = async (createDevice: () => Promise<Device>): Promise<Device> => {
  vi.stubGlobal("window", new EventTarget());
  fails = () => false;
  const device = await createDevice();
  await device.secureStore.set(`provider_${oldProvider.id}_api_key`, "sk-old");
  calls = 0;
  return device;
};

type Take = <Result>(step: () => Promise<Result>) => Promise<Result>;

/** The first start, a sign-in, a new key and its change, two cards, their deletion and its undo. */
const firstDay = async (device: Device, take: Take): Promise<WorkspaceRepository> => {
  const repository = await take(() => start(device));
  await take(() => repository.prepareSyncForUser(accountId));
  const provider = { type: "openai", name: "New", models: ["m"] } as const;
  const { id } = await take(() => repository.saveProvider({ ...provider, apiKey: "sk-first" }));
  await take(() => repository.saveProvider({ ...provider, id, apiKey: "sk-second" }));
  const canvas = await take(() => repository.createCanvas("Tides"));
  const card = { canvasId: canvas.id, userMessage: "Why?", model: "m", providerId: id };
  const root = await take(() => repository.createNode({ ...card, parentId: null }));
  await take(() => repository.createNode({ ...card, parentId: root.id }));
  const stager = new DeletionStager({
    repository,
    turns: { stageSubtreeDelete: () => {}, cancelStagedDelete: () => {}, abortForNodes: () => {} },
    attachments: { remove: async () => {} },
    codebases: { detachCanvas: async () => {} },
  });
  // Made outside the step, so a second try stages and finalizes under the same token, which
  // `restore` then needs.
  const token = newId();
  await take(async () => {
    await stager.stage(root.id, token);
    await stager.finalize(root.id, token);
  });
  await take(() => stager.restore(token));
  return repository;
};

const countCalls = async (createDevice: () => Promise<Device>): Promise<number> => {
  await firstDay(await prepare(createDevice), (step) => step());
  return calls;
};

/**
 * A provider without a config is left out, so its key reads as undefined.
 */
const keysOf = async (repository: WorkspaceRepository): Promise<Readonly<Record<string, string | undefined>>> => {
  const providers = await repository.listProviders();
  const configs = await Promise.all(providers.map(({ id }) => repository.getProviderConfig(id)));
  return Object.fromEntries(configs.flatMap((config) => (config ? [[config.name, config.apiKey]] : [])));
};

test.each(devices)("%s: whichever call fails, its step can be taken again and all is stored", async (_, create) => {
  const count = await countCalls(create);
  for (let failing = 1; failing <= count; failing += 1) {
    const device = await prepare(create);
    fails = (call) => call === failing;
    // The count has passed the failing number when the step is repeated, so the second try goes
    // through: if call 3 fails, the retry begins at call 4.
    const repository = await firstDay(device, (step) => step().catch(step));
    const { storage } = await openAccountStorage(device, accountId);
    const message = `call ${failing} of ${count}`;
    expect(await storage.load(), message).toEqual(await repository.read((state) => state));
    // `reconcileKeys` catches some key failures itself and leaves the key for the next start, so
    // the keys are checked after one.
    const restarted = await start(device);
    expect(await keysOf(restarted), message).toEqual({ Old: "sk-old", New: "sk-second" });
    // A retry that created something twice would show up as a second canvas or a third card.
    const [canvas, ...more] = await restarted.listCanvases();
    expect([await restarted.getTree(canvas?.id ?? ""), more], message).toMatchObject([[{}, {}], []]);
  }
});

test.each(devices)("%s: whenever the page dies, the next start finds a whole workspace", async (_, create) => {
  const count = await countCalls(create);
  for (let last = 0; last < count; last += 1) {
    const device = await prepare(create);
    // With `last` at 2, calls 1 and 2 answer and all from 3 on fail, the clean-up after an error
    // included, as if the page were gone. At 0 nothing is reached at all.
    fails = (call) => call > last;
    await firstDay(device, (step) => step()).catch(() => undefined);
    fails = () => false;
    const repository = await start(device);
    const message = `after call ${last} of ${count}`;
    // The default covers both a provider not yet saved and one without a key.
    const { Old: oldKey, New: newKey = "none yet" } = await keysOf(repository);
    expect([oldKey, newKey], message).toEqual(["sk-old", expect.stringMatching(/^(?:none yet|sk-first|sk-second)$/)]);
    // A further start must find this canvas, which shows that the workspace can still be written
    // to, not just read.
    const { id } = await repository.createCanvas("After");
    expect(
      (await (await start(device)).listCanvases()).map((canvas) => canvas.id),
      message,
    ).toContain(id);
  }
});
