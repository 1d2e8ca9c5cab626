/*
 * Checks, against one test cloud shared by the whole file, when a sync may skip tables and when
 * settings rows may come from memory. Each test opens its own account, so rows do not mix. Where
 * time matters, the clock is a variable that the test moves by hand. `changed` answers with the
 * set of tables to pull, or with null when all of them are due.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { SettingsRowCache, SyncRevisions } from "./sync-revisions.ts";
import { type Cloud, openAccount, openCloud } from "./testing/cloud-account.ts";

let cloud: Cloud;
beforeAll(async () => {
  cloud = await openCloud();
});
afterAll(() => cloud.network.close());
// A fault left over from one test could otherwise answer a request of the next.
beforeEach(() => cloud.network.faults.clear());

const minutes = 60_000;
const setting = (key: string, updated_at = 1) => ({ key, value: "1", updated_at });
const received = (path: string) => cloud.network.faults.received().filter(({ url }) => url.includes(path)).length;

test("only tables that changed are pulled, and all of them every five minutes", async () => {
  const { client, userId, insert } = await openAccount(cloud);
  let now = 1;
  const revisions = new SyncRevisions(() => now);
  const read = () => revisions.read(client, userId);
  const first = await read();
  expect(revisions.changed(first)).toBeNull();
  revisions.commit(userId, first, true);
  expect(revisions.changed(await read())).toEqual(new Set());
  await insert("settings", setting("theme"));
  const second = await read();
  expect(revisions.changed(second)).toEqual(new Set(["settings"]));
  now += 3 * minutes;
  // A commit with false records the revisions but does not restart the five minutes. They run from
  // the commit with true, so 3 + 2 minutes make everything due again.
  revisions.commit(userId, second, false);
  expect(revisions.changed(second)).toEqual(new Set());
  now += 2 * minutes;
  expect(revisions.changed(second)).toBeNull();

  revisions.commit(userId, second, true);
  const other = await openAccount(cloud);
  const theirs = await revisions.read(other.client, other.userId);
  // A sync of the account before, which ended late.
  revisions.commit(userId, second, true);
  // The late commit must not pass for one of the new account, which has yet to pull everything.
  expect(revisions.changed(theirs)).toBeNull();
});

test("a backend without revisions is asked again after five minutes", async () => {
  const { client, userId } = await openAccount(cloud);
  for (const response of [{ status: 404 }, { status: 404, body: { code: "PGRST202", message: "No function" } }]) {
    let now = 1;
    const revisions = new SyncRevisions(() => now);
    // The fault answers a single request. The null one millisecond before the five minutes are
    // over therefore shows that the backend was not asked again, as it would have answered
    // properly.
    cloud.network.faults.add({ match: { path: "sync_revisions" }, response, times: 1 });
    expect(await revisions.read(client, userId)).toBeNull();
    now += 5 * minutes - 1;
    expect(await revisions.read(client, userId)).toBeNull();
    now += 1;
    expect(await revisions.read(client, userId)).toMatchObject({ canvases: "0" });
    now -= 60 * minutes;
    expect(await revisions.read(client, userId), "with a clock that was set back").not.toBeNull();
  }
});

test("any other answer is a failure", async () => {
  const { client, userId } = await openAccount(cloud);
  const read = (body: unknown, status = 200) => {
    cloud.network.faults.add({ match: { path: "sync_revisions" }, response: { status, body }, times: 1 });
    return new SyncRevisions().read(client, userId);
  };
  // Revisions have to be an object of strings, so a list, a number as value and null are all
  // refused.
  for (const body of [["1"], { nodes: 1 }, null]) await expect(read(body)).rejects.toThrow("Invalid sync revisions");
  // The status stays on the error, where `classifySyncError` looks for it.
  await expect(read({ message: "Who are you?" }, 401)).rejects.toMatchObject({ message: "Who are you?", status: 401 });
});

test("settings rows are read once for each change of the settings, for their own account", async () => {
  const { client, userId, insert } = await openAccount(cloud);
  let now = 1;
  const cache = new SettingsRowCache(() => now);
  const read = async (...keys: string[]) => (await cache.read(client, userId, keys)).map(({ key }) => key);
  await insert("settings", setting("a"), setting("c"));
  expect(await read("a", "b")).toEqual(["a"]);
  expect(await read("a", "b")).toEqual(["a"]);
  // That "b" has no row is remembered too, so this needs no request.
  expect(await read("b")).toEqual([]);
  expect(received("/settings")).toBe(1);
  expect(await read("a", "c")).toEqual(["a", "c"]);
  await insert("settings", setting("b"));
  expect(await read("b")).toEqual(["b"]);
  now += 5 * minutes;
  await read("b");
  // The first read made one request. The unknown key "c", the inserted row and the passing of five
  // minutes each caused one more.
  expect(received("/settings")).toBe(4);
  const other = await openAccount(cloud);
  expect(await cache.read(other.client, other.userId, ["b"])).toEqual([]);
});
