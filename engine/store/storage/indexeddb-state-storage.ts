import { workspaceFailures } from "#engine/language/failures/workspace-failures.ts";
import { ObjectDatabase, requestToPromise } from "#engine/platform/object-database.ts";
import { failureText } from "#engine/shared/failures.ts";
import { isPlainObject, type PlainObject, plainObject } from "#engine/shared/plain-data.ts";
import { emptyWorkspaceState, type WorkspaceState } from "../records/workspace-state.ts";
import type { StateStorage } from "../repository/state-storage.ts";
import { mergeOlderWork } from "./older-work.ts";
import { recordChanges } from "./record-changes.ts";
import { metadataFields, readState, readStateFields, recordListNames } from "./stored-records.ts";

const storeName = "state";
const fieldNames = ["settings", ...metadataFields] as const;

/** Where earlier versions keep the whole workspace, as one value. */
const olderKey = "current";

/**
 * A workspace in the object database of a plain browser.
 *
 * Each record has an entry of its own, ["nodes", id] for instance, and so has each remaining field of the state, as
 * ["state", "outbox"]. A save writes the entries that changed in one transaction: a page that dies leaves all of them or
 * none.
 *
 * Earlier versions wrote the whole workspace under "current" at every save, and a page of theirs may still be open, or
 * come back from a cache. They know no other key, so "current" is theirs:
 * - What it holds is an older page's work. The first save after it was loaded writes it as entries and, in the same
 *   transaction, leaves an empty workspace in its place. A workspace of an earlier version is taken over in this way too.
 * - An older page that opens later finds that empty workspace, bound to the same account: it can neither give the data to
 *   another account nor sync a stale copy of it, and it never touches the entries. What it saves is work again, and the
 *   next start here takes it in like that of another device: the later change wins, record by record.
 * - An older page that was open all along writes all it knows back at its next save. That is taken in likewise, and what
 *   was deleted here meanwhile stays deleted.
 */
export class IndexedDbStateStorage implements StateStorage {
  readonly #database: ObjectDatabase;
  /** What the entries hold where that is less than was loaded or saved last, until the next save. */
  #unsettled: { readonly entries: Partial<WorkspaceState>; readonly olderTime?: unknown } | null = null;

  private constructor(name: string) {
    this.#database = new ObjectDatabase({
      name,
      upgrade: (database) => {
        if (database.objectStoreNames.contains(storeName)) return;
        database.createObjectStore(storeName);
        // The browser may drop a database under an open page. What the page still knows is then written whole.
        this.#unsettled = { entries: {} };
      },
      openFailure: failureText(workspaceFailures.databaseClosed),
    });
  }

  static async open(name: string): Promise<IndexedDbStateStorage> {
    const storage = new IndexedDbStateStorage(name);
    await storage.#database.connect();
    return storage;
  }

  /** The account that the stored workspace belongs to. */
  readOwner(): Promise<string | null> {
    return this.#read(async (store) => {
      const owner = await requestToPromise(store.get(["state", "boundUserId"]));
      if (typeof owner === "string") return owner;
      return readStateFields(plainObject(await requestToPromise(store.get(olderKey)))).boundUserId;
    });
  }

  async load(): Promise<WorkspaceState> {
    const { entries, older } = await this.#read(async (store) => ({
      entries: await readEntries(store),
      older: await requestToPromise(store.get(olderKey)),
    }));
    this.#unsettled = null;
    if (entries && !holdsWork(older)) return entries;
    const work = readState(plainObject(older));
    if (entries?.boundUserId && work.boundUserId && entries.boundUserId !== work.boundUserId) return entries;
    this.#unsettled = { entries: entries ?? {}, olderTime: plainObject(older).lastMutationAt };
    return entries ? mergeOlderWork(entries, work) : work;
  }

  async save(previous: WorkspaceState, next: WorkspaceState): Promise<void> {
    await this.#database.transaction(
      storeName,
      "readwrite",
      async (transaction) => {
        // Only now is it known whether the database is still the same.
        const unsettled = this.#unsettled;
        const held: Partial<WorkspaceState> = unsettled ? unsettled.entries : previous;
        const store = transaction.objectStore(storeName);
        if (unsettled || held.boundUserId !== next.boundUserId) {
          await clearOlderPlace(store, next.boundUserId, unsettled?.olderTime);
        }
        writeChanges(store, held, next);
      },
      { abortMessage: "IndexedDB write aborted" },
    );
    this.#unsettled = null;
  }

  #read<Result>(body: (store: IDBObjectStore) => Promise<Result>): Promise<Result> {
    return this.#database.transaction(
      storeName,
      "readonly",
      (transaction) => body(transaction.objectStore(storeName)),
      { abortMessage: "IndexedDB read aborted" },
    );
  }
}

/** Leaves an empty workspace there, unless an older page has saved since the load: that is still to be taken in. */
const clearOlderPlace = async (store: IDBObjectStore, boundUserId: string | null, takenIn: unknown): Promise<void> => {
  const older = await requestToPromise(store.get(olderKey));
  if (holdsWork(older) && older.lastMutationAt !== takenIn) return;
  store.put({ ...emptyWorkspaceState(), boundUserId, syncInitialized: true }, olderKey);
};

const writeChanges = (store: IDBObjectStore, held: Partial<WorkspaceState>, next: WorkspaceState): void => {
  for (const name of recordListNames) {
    const { deletedIds, changed } = recordChanges<{ readonly id: string }>(held[name] ?? [], next[name]);
    for (const id of deletedIds) store.delete([name, id]);
    for (const { after } of changed) store.put(after, [name, after.id]);
  }
  for (const name of fieldNames) if (held[name] !== next[name]) store.put(next[name], ["state", name]);
};

/** Null when nothing was ever stored in this form. */
const readEntries = async (store: IDBObjectStore): Promise<WorkspaceState | null> => {
  const stored: Record<string, unknown> = {};
  for (const name of fieldNames) stored[name] = await requestToPromise(store.get(["state", name]));
  if (Object.values(stored).every((value) => value === undefined)) return null;
  for (const name of recordListNames) {
    // A list as the second part of a key comes after every text.
    const records: unknown[] = await requestToPromise(store.getAll(IDBKeyRange.bound([name], [name, []])));
    stored[name] = records.filter(isPlainObject).sort((one, other) => Number(one.createdAt) - Number(other.createdAt));
  }
  return readState(stored);
};

/** Whether an older page has changed anything since "current" was emptied: its clock then stands at 0. */
const holdsWork = (older: unknown): older is PlainObject => isPlainObject(older) && older.lastMutationAt !== 0;
