/*
 * Runs SqliteStateStorage against test databases and checks both the state that it loads and the
 * SQL that it sends. Spies on the connection's executeSet and query show how much each save writes
 * and how large each answer is. Most saves follow a load on the same storage, because the load
 * decides whether the next save may write differences alone or has to write everything. Rows
 * changed behind the storage's back, and tables made by hand, stand for damage and for older
 * databases.
 */
import { expect, test, vi } from "vitest";
import { openTestDatabases } from "#emulators/phone/testing/open-sqlite.ts";
import { SqliteStateStorage } from "./sqlite-state-storage.ts";
import { sampleCard, sampleWorkspace } from "./testing/sample-workspace.ts";

test("writes only what changed", async () => {
  const connection = await openTestDatabases().open("mossferry");
  const storage = await SqliteStateStorage.open(connection);
  const executeSet = vi.spyOn(connection, "executeSet");
  // Shortens each statement of the latest executeSet call to its text before the first " (" and
  // its first value, so a delete of several ids shows only the first id. A statement without
  // values ends in "undefined".
  const sent = (): readonly string[] =>
    executeSet.mock.lastCall?.[0].map(({ statement, values }) => `${statement.split(" (")[0]} ${values[0]}`) ?? [];

  const first = sampleWorkspace();
  // A new database has no settings row, so the load leaves the storage out of step and this save
  // clears and fills the tables in full.
  await storage.save(await storage.load(), first);
  expect(sent()).toEqual([
    ...["canvases", "nodes", "providers", "memories"].map((table) => `DELETE FROM ${table} WHERE id = '' undefined`),
    "INSERT INTO canvases canvas",
    "INSERT INTO nodes first",
    "INSERT INTO nodes second",
    "INSERT INTO providers provider",
    `INSERT INTO settings ${JSON.stringify(first.settings)}`,
    "INSERT INTO memories memory",
    expect.stringContaining('INSERT INTO app_metadata {"settingsUpdatedAt":{"theme":5},"providerSecrets":[{'),
  ]);

  // The clone is equal but shares no object with the first state, so differences have to be found
  // by content. As sent() reads the latest call, an empty list also means that executeSet was
  // called again, with nothing to do.
  await storage.save(first, structuredClone(first));
  expect(sent()).toEqual([]);

  const [card = sampleCard("second")] = first.nodes;
  // Only the position and the time differ from the stored card, so the update below names two
  // columns and leaves the long texts alone.
  const moved = { ...card, position: { x: 1, y: 2 }, updatedAt: 21 };
  const second = { ...first, nodes: first.nodes.with(0, moved), lastMutationAt: 21 };
  await storage.save(first, second);
  // lastMutationAt went from 20 to 21, and it lies in the single JSON row of app_metadata, which
  // is therefore written whole beside the card.
  expect(executeSet.mock.lastCall?.[0]).toEqual([
    {
      statement: "UPDATE nodes SET position_json = ?, updated_at = ? WHERE id = ?",
      values: ['{"x":1,"y":2}', 21, card.id],
    },
    expect.objectContaining({ statement: expect.stringContaining("INSERT INTO app_metadata") }),
  ]);

  // A second open on the same connection has to give the same object. Two storages would each keep
  // their own idea of what the tables hold.
  expect(await SqliteStateStorage.open(connection)).toBe(storage);
  const loaded = await storage.load();
  await storage.save(loaded, { ...loaded, canvases: [], nodes: [] });
  expect(sent()).toEqual(["DELETE FROM canvases WHERE id IN canvas", "DELETE FROM nodes WHERE id IN first"]);
});

test("writes only what changed from the first change on, unless a row could not be read", async () => {
  const connection = await openTestDatabases().open("mossferry");
  // Uses initialize instead of open, since open would hand back the storage of before and its
  // memory of being in step.
  const restart = async () => {
    const storage = await SqliteStateStorage.initialize(connection);
    return { storage, loaded: await storage.load() };
  };
  const first = sampleWorkspace();
  const { storage, loaded } = await restart();
  await storage.save(loaded, first);
  const executeSet = vi.spyOn(connection, "executeSet");
  // Renames the canvases after a restart, checks with another restart that the change was stored,
  // and returns how many statements the save took.
  const change = async (title: string) => {
    const { storage, loaded } = await restart();
    const next = { ...loaded, canvases: loaded.canvases.map((canvas) => ({ ...canvas, title })) };
    await storage.save(loaded, next);
    expect((await restart()).loaded).toEqual(next);
    return executeSet.mock.lastCall?.[0].length;
  };
  // One canvas changed and all rows were readable, so a single update is enough even for a storage
  // that has saved nothing itself yet.
  expect(await change("Tides")).toBe(1);
  // The row without an id gives no record: two rows but one card. The counts differ, so the next
  // save rewrites everything, which also removes the damaged row.
  await connection.run("UPDATE nodes SET id = '' WHERE id = 'first'", []);
  expect(await change("Waves")).toBeGreaterThan(4);
  expect(await connection.query("SELECT id FROM nodes")).toEqual([{ id: "second" }]);
  // A missing settings row loads as the defaults. Writing only changes would never put the row
  // back, so this too calls for a full save.
  await connection.run("DELETE FROM settings", []);
  expect(await change("Winds")).toBeGreaterThan(4);
});

test("reads a workspace of any size in answers that a phone can hold", async () => {
  const connection = await openTestDatabases().open("mossferry");
  const storage = await SqliteStateStorage.open(connection);
  // Each text has 700,000 characters of three UTF-8 bytes, about 2.1 MB.
  const long = { assistantMessage: "潮".repeat(700_000) };
  // The cards are stored out of their time order, because portions are read by rowid and load has
  // to sort them afterwards.
  const nodes = [5, 3, 4, 2, 1, 6].map((createdAt) => sampleCard(`card ${createdAt}`, { ...long, createdAt }));
  await storage.save(await storage.load(), { ...sampleWorkspace(), nodes });
  const query = vi.spyOn(connection, "query");
  const loaded = await storage.load();
  expect(loaded.nodes).toEqual(nodes.toSorted((one, other) => one.createdAt - other.createdAt));
  const answers = await Promise.all(query.mock.results.map(({ value }) => value));
  // The length counts characters: all six cards in one answer would come to more than 4,200,000
  // and fail.
  expect(Math.max(...answers.map((rows) => JSON.stringify(rows).length))).toBeLessThan(2_500_000);
});

test("hands the phone no text that it would cut short", async () => {
  const storage = await SqliteStateStorage.open(await openTestDatabases().open("mossferry"));
  // The first text holds a NUL. The second begins with half a surrogate pair, and the "c" after it
  // is an ordinary letter. Both bad characters come back as U+FFFD, while the complete pair of the
  // wave stays.
  const broken = sampleCard("card", { userMessage: "a\0b", assistantMessage: "\ud83dc 🌊" });
  await storage.save(await storage.load(), { ...sampleWorkspace(), nodes: [broken] });
  expect((await storage.load()).nodes).toEqual([
    { ...broken, userMessage: "a\ufffdb", assistantMessage: "\ufffdc 🌊" },
  ]);
});

test("opens a database of an early version, and reads around what is damaged", async () => {
  const connection = await openTestDatabases().open("mossferry");
  // There is no table for providers or settings here, and nodes has no updated_at, so opening has
  // to bring the schema up to date before load can query it.
  await connection.execute(`
CREATE TABLE canvases (id TEXT PRIMARY KEY NOT NULL, title TEXT NOT NULL, web_search INTEGER NOT NULL DEFAULT 1, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL);
CREATE TABLE nodes (id TEXT PRIMARY KEY NOT NULL, canvas_id TEXT NOT NULL, parent_id TEXT, user_message TEXT NOT NULL, assistant_message TEXT NOT NULL, model TEXT NOT NULL, provider_id TEXT NOT NULL, status TEXT NOT NULL, error TEXT, usage_json TEXT, position_json TEXT, size_json TEXT, attachments_json TEXT NOT NULL DEFAULT '[]', sources_json TEXT NOT NULL DEFAULT '[]', created_at INTEGER NOT NULL);
CREATE TABLE memories (id TEXT PRIMARY KEY NOT NULL, content TEXT NOT NULL, source_canvas_id TEXT NOT NULL, source_node_id TEXT, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL);
CREATE TABLE app_metadata (id INTEGER PRIMARY KEY NOT NULL CHECK (id = 1), value_json TEXT NOT NULL);
INSERT INTO canvases VALUES ('canvas', 'Tides', 1, 1, 2);
INSERT INTO memories VALUES ('memory', 'Likes tides', 'canvas', NULL, 6, 6);
`);
  // The damaged columns are, in order, usage cut off after its brace, a position without y, a
  // number as size, an object as attachments and null as sources.
  await connection.run(
    "INSERT INTO nodes VALUES ('first', 'canvas', NULL, 'Why?', 'So.', 'm', 'p', 'done', NULL, '{', '{\"x\":1}', '7', '{}', 'null', 5)",
    [],
  );
  // SQLite keeps text that is no number even in an INTEGER column. The time "late" is read as 0,
  // which puts this card before the one created at 5.
  await connection.run(
    "INSERT INTO nodes VALUES ('second', 'canvas', NULL, 'Why?', '', '', '', 'done', NULL, NULL, NULL, NULL, '[]', '[]', 'late')",
    [],
  );
  // Good and bad entries are mixed, so that one bad entry must not cost its neighbours. 1e300 is a
  // number but no safe integer, and so no time.
  const metadata = {
    outbox: [null, { entity: "nodes", id: "first", queuedAt: 5 }, { entity: "unheard-of", id: "first", queuedAt: 5 }],
    tombstones: { 1: 2 },
    settingsUpdatedAt: { theme: "late", language: 5, systemPrompt: 1e300 },
    lastMutationAt: 1e300,
  };
  await connection.run("INSERT INTO app_metadata VALUES (1, ?)", [JSON.stringify(metadata)]);

  const state = await (await SqliteStateStorage.open(connection)).load();
  expect(state).toMatchObject({
    canvases: [{ title: "Tides", autoNamePending: false, webSearch: true, thinkingEnabled: false }],
    nodes: [
      { id: "second", createdAt: 0, updatedAt: 0 },
      {
        id: "first",
        usage: null,
        position: null,
        size: null,
        attachments: [],
        sources: [],
        createdAt: 5,
        updatedAt: 5,
      },
    ],
    memories: [{ branchJson: null }],
    outbox: [{ id: "first" }],
    tombstones: [],
    settingsUpdatedAt: { language: 5 },
    lastMutationAt: 0,
  });
});
