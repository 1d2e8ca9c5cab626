/*
 * Exercises the SQLite plugin through its calls, against real database files in a temporary
 * folder. The folder is made before each test and removed after it, so no database carries over
 * from one test to the next. Error checks match only part of the message, because the plugin puts
 * the call's name in front.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createSqlitePlugin } from "./sqlite-plugin.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mossferry-sqlite-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

const database = "notes";

/**
 * A connection has to be created before it can be opened, and statements need both steps.
 */
const openPlugin = (platform: "android" | "ios" = "android") => {
  const plugin = createSqlitePlugin(folder, platform);
  plugin.methods.createConnection({ database });
  plugin.methods.open({ database });
  return plugin;
};

test("connections outlive the page, which has to ask first; the data outlives everything", () => {
  const { methods, close } = openPlugin();
  methods.execute({ database, statements: "CREATE TABLE a (id TEXT)" });
  methods.run({ database, statement: "INSERT INTO a VALUES ('kept')", values: [] });
  expect(() => methods.createConnection({ database })).toThrow("CreateConnection: Connection notes already exists");
  // An empty list stands for a page that has just loaded: the answer is false and the connections
  // are dropped, as the next call shows.
  expect(methods.checkConnectionsConsistency({ dbNames: [], openModes: [] })).toEqual({ result: false });
  expect(() => methods.isDBOpen({ database })).toThrow("No available connection for database notes");
  close();
  // A second plugin over the same folder finds the row in the file.
  expect(openPlugin().methods.query({ database, statement: "SELECT * FROM a", values: [] })).toEqual({
    values: [{ id: "kept" }],
  });
});

test("a set of statements takes effect as a whole or not at all", () => {
  const { methods } = openPlugin();
  methods.execute({ database, statements: "CREATE TABLE a (id TEXT PRIMARY KEY)" });
  const insert = (...values: unknown[]) => ({ statement: "INSERT INTO a VALUES (?)", values });
  // The second x breaks the primary key and takes the first back with it. Had the first stayed,
  // the next set, which begins with x again, would fail instead of counting 2 changes.
  expect(() => methods.executeSet({ database, set: [insert("x"), insert("x")] })).toThrow("UNIQUE constraint failed");
  expect(methods.executeSet({ database, set: [insert("x"), insert("y")] })).toEqual({ changes: { changes: 2 } });
  expect(() => methods.executeSet({ database, set: [] })).toThrow("non-empty set");
  expect(() => methods.executeSet({ database, set: [{ ...insert("v"), id: 1 }] })).toThrow("{statement,values}");
});

test("scripts and numbers are read as each platform reads them", () => {
  // Only the second semicolon ends a line, so Android cuts two parts and runs just the first
  // statement of each: "lost" is never created there.
  const script = "CREATE TABLE a (v TEXT); CREATE TABLE lost (v TEXT);\nCREATE TABLE b (v TEXT) -- the end";
  const looksOn = (platform: "android" | "ios") => {
    const { methods, close } = openPlugin(platform);
    methods.execute({ database, statements: script });
    methods.run({ database, statement: "INSERT INTO a VALUES (?)", values: [1] });
    const rows = methods.query({ database, statement: "SELECT v FROM a", values: [] }).values;
    const names = "SELECT name FROM sqlite_master ORDER BY name";
    const tables = methods.query({ database, statement: names, values: [] }).values;
    close();
    // Both platforms use the same file, so it must go before the second run, or CREATE TABLE a
    // would fail.
    rmSync(join(folder, "notesSQLite.db"));
    return { tables, rows };
  };
  expect(looksOn("android")).toEqual({ tables: [{ name: "a" }, { name: "b" }], rows: [{ v: "1" }] });
  expect(looksOn("ios")).toEqual({
    tables: [{ ios_columns: ["name"] }, { name: "a" }, { name: "b" }, { name: "lost" }],
    rows: [{ ios_columns: ["v"] }, { v: "1.0" }],
  });
});

test("what is too much for a phone's memory at once does not cross the bridge, either way", () => {
  const { methods } = openPlugin();
  // One such value stays under the limit of 20 million characters; two make 22 million and exceed
  // it.
  const long = "x".repeat(11_000_000);
  const insert = { statement: "INSERT INTO a VALUES (?)", values: [long] };
  methods.execute({ database, statements: "CREATE TABLE a (v TEXT)" });
  expect(() => methods.executeSet({ database, set: [insert, insert] })).toThrow("OutOfMemoryError");
  // Each insert passes in a call of its own, yet the two rows are too much for one answer.
  for (const set of [[insert], [insert]]) methods.executeSet({ database, set });
  expect(() => methods.query({ database, statement: "SELECT * FROM a", values: [] })).toThrow("OutOfMemoryError");
});

test("a name leads to no file outside the folder", () => {
  // Made without the helper, which would open a database and leave its file in the folder.
  const { methods } = createSqlitePlugin(folder);
  for (const name of ["../out", "a/b", "..", ""]) {
    expect(() => methods.createConnection({ database: name }), name).toThrow("Not a database name");
  }
  expect(readdirSync(folder)).toEqual([]);
});
