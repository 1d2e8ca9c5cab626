/*
 * Checks how deletions queued on a device reach the cloud. Each test queues tombstones on a
 * device, pushes them and then looks at both sides: the rows and tombstones in the cloud, and what
 * the device still has queued. The cloud is shared, while its faults and the mocked clock are set
 * anew for each test, since the push limits itself by elapsed time.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, type MockInstance, test, vi } from "vitest";
import type { SyncedEntity, Tombstone } from "#engine/store/records/workspace-state.ts";
import { type Cloud, type CloudAccount, openAccount, openCloud } from "../testing/cloud-account.ts";
import { clearStaleRemoteTombstones, pushPendingTombstones } from "./push-deletions.ts";

let cloud: Cloud;
beforeAll(async () => {
  cloud = await openCloud();
});
afterAll(() => cloud.network.close());
/** It stands still: on a busy machine, a few deletions may take longer than a sync has for them. */
let clock: MockInstance<typeof performance.now>;
beforeEach(() => {
  cloud.network.faults.clear();
  clock = vi.spyOn(performance, "now").mockReturnValue(0);
});
afterEach(() => clock.mockRestore());

const deletion = (id: string, deletedAt = 5, entity: SyncedEntity = "canvases"): Tombstone => ({
  entity,
  id,
  deletedAt,
  queued: true,
});
const canvas = (id: string, updated_at: number) => ({ id, title: id, created_at: 1, updated_at });
const remote = (id: string, deleted_at: number) => ({ entity: "canvases", entity_id: id, deleted_at });

const idsIn = async ({ read }: CloudAccount, table: string) => (await read(table)).map(({ id }) => id);

// All deletions here are of time 5. "gone" was changed at 5 as well, and a tie goes to the
// deletion; "changed since", at 6, lives on although its tombstone is stored. For "deleted later"
// the cloud already holds 9, so that time applies and takes the row of 8.
test("a deletion takes what is not newer than the latest word on it", async () => {
  const account = await openAccount(cloud);
  await account.insert(
    "canvases",
    canvas("gone", 5),
    canvas("changed since", 6),
    canvas("deleted later", 8),
    canvas('"quoted", (id)', 1),
  );
  await account.insert("tombstones", remote("gone", 3), remote("deleted later", 9));
  await account.insert("settings", { key: "theme", value: "1", updated_at: 1 });
  const device = await account.openDevice({
    tombstones: [
      deletion("gone"),
      deletion("changed since"),
      deletion("deleted later"),
      deletion('"quoted", (id)'),
      deletion("theme", 5, "settings"),
    ],
  });
  // The cloud's own time stays queued here until it was pulled.
  expect(await pushPendingTombstones(device.session)).toBe(false);
  expect((await device.state()).tombstones.filter(({ queued }) => queued)).toMatchObject([{ id: "deleted later" }]);
  expect(await idsIn(account, "canvases")).toEqual(["changed since"]);
  // Settings are found by another key column than canvases, so this covers the lookup of the
  // column by entity.
  expect(await account.read("settings")).toEqual([]);
  const times = (await account.read("tombstones")).map((row) => [row.entity_id, row.deleted_at]);
  expect(Object.fromEntries(times)).toEqual({
    gone: 5,
    "changed since": 5,
    "deleted later": 9,
    '"quoted", (id)': 5,
    theme: 5,
  });

  // Only a tombstone older than the surviving row goes: 5 is below 6, but not below 5, so "gone"
  // keeps its own and four of five remain.
  await clearStaleRemoteTombstones(device.session, [
    { entity: "canvases", id: "changed since", survivingRowUpdatedAt: 6 },
    { entity: "canvases", id: "gone", survivingRowUpdatedAt: 5 },
  ]);
  expect((await account.read("tombstones")).map((row) => row.entity_id)).not.toContain("changed since");
  expect(await account.read("tombstones")).toHaveLength(4);
});

test("many deletions go in parts of twenty, or of three seconds", async () => {
  const { read, openDevice } = await openAccount(cloud);
  const { session } = await openDevice({ tombstones: Array.from({ length: 27 }, (_, index) => deletion(`c${index}`)) });
  expect(await pushPendingTombstones(session)).toBe(false);
  expect(await read("tombstones")).toHaveLength(20);
  let now = 0;
  // Each look at the clock adds 1.5 seconds. The start reads 1,500, the first deletion goes
  // without a look, the second sees 1,500 elapsed and the third 3,000, which ends the part after
  // two. As the first is never held back, even a slow sync makes progress.
  clock.mockImplementation(() => {
    now += 1_500;
    return now;
  });
  expect(await pushPendingTombstones(session)).toBe(false);
  expect(await read("tombstones")).toHaveLength(22);
  clock.mockReturnValue(0);
  expect(await pushPendingTombstones(session)).toBe(true);
  expect(await read("tombstones")).toHaveLength(27);
});

test("a deletion counts once its row is gone, and only for the account that made it", async () => {
  const { insert, read, openDevice } = await openAccount(cloud);
  await insert("canvases", canvas("one", 1), canvas("two", 1));
  const device = await openDevice({ tombstones: [deletion("one"), deletion("two")] });
  const queued = async () => (await device.state()).tombstones.filter((entry) => entry.queued).map(({ id }) => id);
  // The tombstone of "two" reaches the cloud, but the request to delete its row is lost. "one" was
  // finished before and leaves the queue in spite of the error.
  cloud.network.faults.add({ match: { method: "DELETE", path: "id=eq.two" }, times: 1, drop: "before" });
  await expect(pushPendingTombstones(device.session)).rejects.toThrow("云端删除 canvases 失败：TypeError");
  expect(await queued()).toEqual(["two"]);
  // The account is left during the update. That update finds no older tombstone to change, so an
  // insert would follow, and its check of the account stops the push before the row of "two" is
  // touched.
  cloud.network.faults.add({ match: { method: "PATCH" }, before: device.leave });
  await expect(pushPendingTombstones(device.session)).rejects.toThrow("Account changed");
  expect(await read("canvases")).toHaveLength(1);
});
