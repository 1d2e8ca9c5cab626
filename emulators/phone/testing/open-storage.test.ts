/*
 * Runs the app's database and keychain code against the emulated native side, with files in a
 * temporary folder. Each part writes, opens the storage anew and reads it back, so the values must
 * have come from the files.
 */
import { mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openTestSecureStore } from "./open-secure-store.ts";
import { openTestDatabases } from "./open-sqlite.ts";

test("the app's own storage layers run over the phone's without a browser", async () => {
  const folder = mkdtempSync(join(tmpdir(), "mossferry-storage-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));

  using first = openTestDatabases(folder);
  const notes = await first.open("notes");
  await notes.execute("CREATE TABLE notes (id TEXT PRIMARY KEY)");
  await notes.executeSet([{ statement: "INSERT INTO notes VALUES (?)", values: ["a"] }]);
  // The end of the test closes this one again through "using", so close must bear a second call.
  first.close();
  using second = openTestDatabases(folder);
  expect(await (await second.open("notes")).query("SELECT * FROM notes")).toEqual([{ id: "a" }]);

  const file = join(folder, "keychain");
  await openTestSecureStore(file).setItem("session", "text");
  // Unlike setItem, set stores JSON, which is why getItem finds this value with its quotes.
  await openTestSecureStore(file).set("key", "text");
  const reopened = openTestSecureStore(file);
  // The two groups write differently, and only their own calls can read them.
  expect([await reopened.getItem("session"), await reopened.get("key"), await reopened.getItem("key")]).toEqual([
    "text",
    "text",
    '"text"',
  ]);
  // The mask keeps the rights of group and others: 0o600 gives 0, while 0o644 would give 0o044.
  expect(statSync(file).mode & 0o077).toBe(0);
});
