/*
 * Runs the opener against a fake manager that logs each call as its name plus its arguments in
 * JSON. Expectations on that log therefore cover the order of the calls as well as their exact
 * arguments.
 */
import { expect, test, vi } from "vitest";
import { createSqliteOpener, type SqliteManager } from "./sqlite-opener.ts";

/** The plugin's manager over connections that outlive it, as they do on a phone when the page reloads. */
const fakeManager = () => {
  const calls: string[] = [];
  const note =
    (name: string) =>
    async (...values: unknown[]): Promise<Record<string, never>> => {
      calls.push(`${name} ${JSON.stringify(values)}`);
      return {};
    };
  const connection = {
    // The open state is read from the log, so emptying the log makes the database look closed.
    // That does no harm once the opener has its connection, as it asks only while opening.
    isDBOpen: async () => ({ result: calls.includes("open []") }),
    open: async () => void (await note("open")()),
    execute: note("execute"),
    query: note("query"),
    run: note("run"),
    executeSet: note("executeSet"),
  };
  const known = new Set<string>();
  const manager: SqliteManager = {
    checkConnectionsConsistency: note("check"),
    isConnection: async (name) => ({ result: known.has(name) }),
    retrieveConnection: async () => connection,
    createConnection: async (...values) => {
      // Makes a second creation under one name fail loudly.
      if (known.has(values[0])) throw new Error(`Connection ${values[0]} already exists`);
      known.add(values[0]);
      await note("create")(...values);
      return connection;
    },
  };
  return { manager, calls };
};

test("opens each database once, however many ask for it", async () => {
  const { manager, calls } = fakeManager();
  const open = createSqliteOpener(async () => manager);
  // Both requests start before either finishes, so they must share the pending opening, not just a
  // finished one.
  const [first, second] = await Promise.all([open("mossferry"), open("mossferry")]);
  expect(first).toBe(second);
  expect(calls).toEqual(["check []", 'create ["mossferry",false,"no-encryption",1,false]', "open []"]);
});

test("a failed check is made again by the next call", async () => {
  const { manager } = fakeManager();
  const check = vi.fn(async () => ({})).mockRejectedValueOnce(new Error("native side not ready"));
  const open = createSqliteOpener(async () => ({ ...manager, checkConnectionsConsistency: check }));
  await expect(open("mossferry")).rejects.toThrow("native side not ready");
  await open("mossferry");
  await open("mossferry_account_1");
  // One failed check and one good one; the second database reuses the manager already checked.
  expect(check).toHaveBeenCalledTimes(2);
});

test("hands statements over in the only form that the plugin takes", async () => {
  const { manager, calls } = fakeManager();
  const database = await createSqliteOpener(async () => manager)("mossferry");
  // Drops the entries from opening, leaving only the statements below.
  calls.length = 0;
  await database.executeSet([]);
  // The additional `table` field must be gone from the logged set.
  const row = { statement: "DELETE FROM nodes", values: [], table: "nodes" };
  await database.executeSet([row]);
  await database.run("UPDATE nodes SET updated_at = created_at", []);
  // The fake answers without `values`, which the connection turns into an empty list.
  expect(await database.query("SELECT 1")).toEqual([]);
  // The empty set leaves no entry. The closing `true` asks for a transaction around the set, and
  // the `false` after `run` declines one.
  expect(calls).toEqual([
    'executeSet [[{"statement":"DELETE FROM nodes","values":[]}],true]',
    'run ["UPDATE nodes SET updated_at = created_at",[],false]',
    'query ["SELECT 1"]',
  ]);
});
