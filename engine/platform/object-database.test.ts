/*
 * Runs ObjectDatabase against an in-memory IndexedDB, which the first import installs as the
 * global one. Each test opens a database of its own with a single store, and the helpers do one
 * request in one transaction. Lost connections are staged in two ways: by closing the connection
 * underneath, or by a body that rejects with an error the class counts as a loss.
 */
import "fake-indexeddb/auto";
import { expect, test, vi } from "vitest";
import { isLostDatabaseConnection, ObjectDatabase, requestToPromise } from "./object-database.ts";

/**
 * Numbers the databases, since they outlive their test. Right after openNotes it still names the
 * newest one, which the deletion test relies on.
 */
let databases = 0;

const openNotes = (): ObjectDatabase => {
  databases += 1;
  return new ObjectDatabase({
    name: `notes-${databases}`,
    openFailure: "cannot open",
    // The store has no key path, so each put must name its key.
    upgrade: (database) => void database.createObjectStore("notes"),
  });
};

/**
 * Resolves when the transaction is complete, not merely when the request has succeeded.
 */
const put = (database: ObjectDatabase, key: string, text: string): Promise<IDBValidKey> =>
  database.transaction("notes", "readwrite", (transaction) =>
    requestToPromise(transaction.objectStore("notes").put(text, key)),
  );

const keys = (database: ObjectDatabase): Promise<IDBValidKey[]> =>
  database.transaction("notes", "readonly", (transaction) =>
    requestToPromise(transaction.objectStore("notes").getAllKeys()),
  );

test("all calls share one connection", async () => {
  // The spy counts and still calls the real open.
  const open = vi.spyOn(indexedDB, "open");
  const database = openNotes();
  // Both start before the database is open, so they must share the pending promise and not just a
  // finished connection.
  await Promise.all([put(database, "a", "1"), put(database, "b", "2")]);
  expect(await keys(database)).toEqual(["a", "b"]);
  expect(open).toHaveBeenCalledTimes(1);
  open.mockRestore();
});

test("work goes on after the browser has closed the database under it", async () => {
  const database = openNotes();
  // Closing by script fires no close event, so the class still holds the dead connection. The next
  // transaction throws InvalidStateError, and the work succeeds on a second connection.
  (await database.connect()).close();
  await put(database, "a", "1");
  expect(await keys(database)).toEqual(["a"]);
});

test("a second loss in a row, or any other failure, reaches the caller", async () => {
  const database = openNotes();
  // The error's name marks it as a loss: the body runs, is repeated once on a new connection, and
  // then the error goes out, which makes two calls. The plain error further down is not repeated.
  const lost = vi.fn(() => Promise.reject(new DOMException("gone", "InvalidStateError")));
  await expect(database.transaction("notes", "readwrite", lost)).rejects.toThrow("gone");
  expect(lost).toHaveBeenCalledTimes(2);
  const refused = vi.fn(() => Promise.reject(new Error("refused")));
  await expect(database.transaction("notes", "readwrite", refused)).rejects.toThrow("refused");
  expect(refused).toHaveBeenCalledTimes(1);
  // The failures leave the object usable.
  await put(database, "a", "1");
});

test("a body that must not run twice is not begun again, but may start late", async () => {
  const database = openNotes();
  // The dead connection fails before the body has begun, so a second attempt is allowed. There the
  // body begins and meets a loss, and now it may not be repeated: one call in all.
  (await database.connect()).close();
  const body = vi.fn(() => Promise.reject(new DOMException("gone", "InvalidStateError")));
  await expect(database.transaction("notes", "readonly", body, { repeatable: false })).rejects.toThrow("gone");
  expect(body).toHaveBeenCalledTimes(1);
});

test("a failed body leaves nothing behind", async () => {
  const database = openNotes();
  const half = database.transaction("notes", "readwrite", async (transaction) => {
    // This write has succeeded by the time the body throws; only the abort takes it back.
    await requestToPromise(transaction.objectStore("notes").put("1", "a"));
    throw new Error("second half missing");
  });
  await expect(half).rejects.toThrow("second half missing");
  expect(await keys(database)).toEqual([]);
});

test("makes way for another page that wants to delete the database", async () => {
  const database = openNotes();
  await put(database, "a", "1");
  // Deleting sends versionchange to the open connection, which must close itself, or this request
  // would stay blocked. The next call then opens a new, empty database.
  await requestToPromise(indexedDB.deleteDatabase(`notes-${databases}`));
  expect(await keys(database)).toEqual([]);
});

test("a failed opening is tried again by the next call", async () => {
  const database = openNotes();
  // Stands in for one opening only. The error is null, so the message comes from openFailure, and
  // the microtask leaves time for the handler to be set. That error is no loss, so the first call
  // fails without a repeat.
  const open = vi.spyOn(indexedDB, "open").mockImplementationOnce(() => {
    const request = { error: null, onerror: (): void => undefined };
    queueMicrotask(() => request.onerror());
    return request as unknown as IDBOpenDBRequest;
  });
  await expect(keys(database)).rejects.toThrow("cannot open");
  expect(await keys(database)).toEqual([]);
  open.mockRestore();
});

// One case for each path: known by its name, known by its message whatever the letter case, an
// error with neither, and a bare string, which is refused although its text is one of the names.
test.each([
  [new DOMException("", "TransactionInactiveError"), true],
  [new Error("UnknownError: Connection to Indexed Database server lost. Refresh the page to try again"), true],
  [new DOMException("key exists", "ConstraintError"), false],
  ["AbortError", false],
])("%s counts as a lost connection: %j", (error, lost) => expect(isLostDatabaseConnection(error)).toBe(lost));
