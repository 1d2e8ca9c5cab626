/*
 * Exercises the pull functions against one test cloud with a real database and a network whose
 * faults can be scripted. Each test opens its own account, puts rows into the cloud, opens a
 * device and then compares what a pull returns with what was stored. Rows that a device holds
 * locally decide which cards count as changed. The faults are cleared before each test, and the
 * tests that count requests need that record to start empty.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { type Cloud, openAccount, openCloud } from "../testing/cloud-account.ts";
import { pullEntity, pullFullSnapshot, pullTombstones } from "./pull.ts";

let cloud: Cloud;
beforeAll(async () => {
  cloud = await openCloud();
});
afterAll(() => cloud.network.close());
beforeEach(() => cloud.network.faults.clear());

/** Fills a table quickly: `n` runs from 1 to the count. */
const fill = (userId: string, table: string, count: number, columns: Readonly<Record<string, string>>) => {
  // The values are SQL expressions, not literals: text needs its own quotes, as in "'c'", and an
  // expression may use `n`. Both lists come from the same object, so names and values stay in
  // step, with the user's id as $1 in front.
  const names = ["user_id", ...Object.keys(columns)].join(", ");
  const values = ["$1", ...Object.values(columns)].join(", ");
  const text = `insert into ${table} (${names}) select ${values} from generate_series(1, ${count}) as n`;
  return cloud.backend.database.asService((sql) => sql.query(text, [userId]));
};

const requests = () => cloud.network.faults.received().map(({ url }) => decodeURIComponent(new URL(url).pathname));

test("20,000 cards come once each, whatever their ids and however many share a time", async () => {
  const { userId, openDevice } = await openAccount(cloud);
  // For n = 1 the id is "card\1",(a.b) with its quotes. Quotes, commas, brackets and dots all mean
  // something in the filter that leads to the next page, so an id that is not quoted there would
  // break the paging.
  const id = `'"card\\' || n || '",(a.b)'`;
  // Integer division gives time 0 to 399 cards and time 1 to the next 400. The first page of 500
  // therefore ends 101 cards into time 1, and the other 299 come only if the border also compares
  // ids.
  const times = { created_at: "1", updated_at: "n / 400" };
  await fill(userId, "nodes", 20_000, { id, canvas_id: "'c'", status: "'done'", ...times });
  const { session } = await openDevice();
  const { nodes } = await pullFullSnapshot(session, new Set(), null);
  expect(nodes).toHaveLength(20_000);
  expect(new Set(nodes.map((node) => node.id)).size).toBe(20_000);
  // The list of versions has only id, time and status, so these two columns show that the full
  // cards were read afterwards.
  expect(nodes[0]).toMatchObject({ canvas_id: "c", user_message: "" });
});

test("deletions of one time come once each", async () => {
  const { userId, openDevice } = await openAccount(cloud);
  const { session } = await openDevice();
  // Division binds tighter than ||, so n = 2 and n = 3 both get the id "1 with its leading quote,
  // one for nodes and one for memories. With a single time for all, only entity and id together
  // tell rows apart and order the pages.
  const entity = "case when n % 2 = 0 then 'nodes' else 'memories' end";
  await fill(userId, "tombstones", 1_000, { entity, entity_id: `'"' || n / 2`, deleted_at: "7" });
  const deletions = await pullTombstones(session);
  expect(new Set(deletions.map((row) => `${row.entity} ${row.entity_id}`)).size).toBe(1_000);
  expect(deletions).toHaveLength(1_000);
  // Two full pages, and one that is empty.
  expect(requests()).toHaveLength(3);
});

test("only cards that differ from the local ones are read in full", async () => {
  const { insert, openDevice } = await openAccount(cloud);
  const row = (id: string, fields = {}) => ({
    id,
    canvas_id: "c",
    status: "done",
    created_at: 1,
    updated_at: 5,
    ...fields,
  });
  // Any difference in time or status counts, in either direction; which side wins is not decided
  // here. "forced" equals its local card and comes only because its id is asked for, while
  // "running" comes because a streaming card is always read.
  const cases = [
    { row: row("same"), local: sampleNode({ id: "same", updatedAt: 5 }), isPulled: false },
    { row: row("forced"), local: sampleNode({ id: "forced", updatedAt: 5 }), isPulled: true },
    { row: row("older here"), local: sampleNode({ id: "older here", updatedAt: 4 }), isPulled: true },
    { row: row("newer here"), local: sampleNode({ id: "newer here", updatedAt: 6 }), isPulled: true },
    { row: row("ended"), local: sampleNode({ id: "ended", updatedAt: 5, status: "cancelled" }), isPulled: true },
    {
      row: row("running", { status: "streaming" }),
      local: sampleNode({ id: "running", updatedAt: 5, status: "streaming" }),
      isPulled: true,
    },
    { row: row("new"), isPulled: true },
  ];
  await insert("nodes", ...cases.map((entry) => entry.row));
  // The card without a local version drops out here, so the device has never heard of "new".
  const { session } = await openDevice({ nodes: cases.flatMap(({ local }) => local ?? []) });
  const { nodes } = await pullFullSnapshot(session, new Set(["forced"]), new Set(["nodes"]));
  const wanted = cases.filter(({ isPulled }) => isPulled).map((entry) => entry.row.id);
  expect(nodes.map(({ id }) => id).toSorted()).toEqual(wanted.toSorted());
});

test("null pulls every table, an empty set none", async () => {
  const { insert, openDevice } = await openAccount(cloud);
  // Time 0 is the lowest there is: the first page must go without a lower bound, or this row would
  // be missed.
  await insert("settings", { key: "theme", value: "1", updated_at: 0 });
  const { session } = await openDevice();
  expect((await pullFullSnapshot(session, new Set(), new Set())).settings).toEqual([]);
  expect(requests()).toEqual([]);
  expect((await pullFullSnapshot(session, new Set(), null)).settings).toMatchObject([{ key: "theme", updated_at: 0 }]);
  // Seven paths are the seven tables. The account has no cards, so no second request for full ones
  // follows.
  expect(new Set(requests()).size).toBe(7);
});

test("a row that is written while its table is read comes once, as it is now", async () => {
  const { userId, openDevice } = await openAccount(cloud);
  const { session } = await openDevice();
  const times = { created_at: "1", updated_at: "n" };
  // One row more than a page holds, each with its own time: the first page ends at 500 and leaves
  // only c501.
  await fill(userId, "canvases", 501, { id: "'c' || n", title: "'old'", ...times });
  const write = "update canvases set title = 'new', updated_at = 9000 where user_id = $1 and id = 'c1'";
  cloud.network.faults.add({
    match: { path: "updated_at.gt.500" },
    // Runs when the second page is asked for. c1, already read as "old", moves to time 9000 and so
    // comes again behind c501; the rows are kept by id, so it replaces the first one and the count
    // stays 501.
    before: () => cloud.backend.database.asService((sql) => sql.query(write, [userId])),
  });
  const canvases = await pullEntity(session, "canvases");
  expect(canvases).toHaveLength(501);
  expect(canvases.find(({ id }) => id === "c1")).toMatchObject({ title: "new" });
});

/**
 * Exactly a full page, as a shorter one would end the pull as complete. Its last row never
 * changes, so the second answer leads to the same border as the first, which stops the loop.
 */
const page = Array.from({ length: 500 }, (_, index) => ({ id: `c${index}`, provider_id: "p", updated_at: 1 }));

test.each([
  ["no list", { response: { status: 200, body: { id: "c", api_key: "sk-1" } } }, "Invalid answer"],
  ["nothing", { response: { status: 404 } }, "Invalid answer"],
  ["half a list", { response: { status: 200, body: '[{"id":"c","api_key":"sk-1' } }, "Invalid answer"],
  ["a broken connection", { cutAfterBytes: 1 }, "TypeError: fetch failed"],
  ["an error", { response: { status: 500, body: { code: "XX000", message: "Row sk-1 is bad" } } }, "Row sk-1 is bad"],
  ["the same page for ever", { response: { status: 200, body: page } }, "The same page came twice"],
])("%s fails the pull, and tells nothing of keys", async (_, fault, reason) => {
  const { openDevice } = await openAccount(cloud);
  const { session } = await openDevice();
  cloud.network.faults.add({ match: { path: "/rest/v1/" }, ...fault });
  const pull = (...tables: string[]) => pullFullSnapshot(session, new Set(), new Set(tables));
  // Both tables fail, but the error is that of the first in the pull's fixed order, whichever
  // request ended first.
  await expect(pull("canvases", "memories")).rejects.toThrow(`拉取 canvases 失败：${reason}`);
  await expect(pull("nodes")).rejects.toThrow(`拉取 nodes 失败：${reason}`);
  await expect(pull("tombstones")).rejects.toThrow(`拉取删除记录失败：${reason}`);
  // Anchored at both ends: the reason that other tables append must be left out here, since an
  // answer about keys may quote one, as "Row sk-1 is bad" does.
  await expect(pull("provider_secrets")).rejects.toThrow(/^拉取 Provider Key 失败$/);
});

test.each([
  ["lost", { drop: "after" }, [1_000, 3_000], null],
  ["lost too often", { drop: "after" }, [1_000, 3_000], "拉取 canvases 失败：TypeError: fetch failed"],
  ["refused", { response: { status: 403, body: { message: "Not yours" } } }, [], "拉取 canvases 失败：Not yours"],
] as const)("a request that is %s", async (_, fault, expectedPauses, failure) => {
  const { insert, openDevice } = await openAccount(cloud);
  await insert("canvases", { id: "canvas", title: "Tides", created_at: 1, updated_at: 1 });
  const { session } = await openDevice();
  const pauses: number[] = [];
  // Notes the pauses and returns at once, so the test need not sit through four seconds.
  const wait = async (milliseconds: number) => void pauses.push(milliseconds);
  // There are three attempts in all: two losses still leave one that succeeds, three use them up.
  // A refusal is an answer, so it ends the pull at the first attempt without a pause.
  cloud.network.faults.add({ match: {}, times: failure ? 3 : 2, ...fault });
  const pull = pullEntity({ ...session, wait }, "canvases");
  if (failure) await expect(pull).rejects.toThrow(failure);
  else expect(await pull).toMatchObject([{ id: "canvas" }]);
  expect(pauses).toEqual(expectedPauses);
});
