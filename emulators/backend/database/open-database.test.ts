/*
 * Tries the database on real instances: committed rows outlive a killed process, a folder has one
 * owner at a time, failed work is rolled back, and values of many types pass through prepared
 * statements. The first test shares a folder with a child process; the others each open a database
 * in memory.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openDatabase } from "./open-database.ts";

test("what was committed is there again after the process was killed, and no second process gets in", async () => {
  const folder = mkdtempSync(join(tmpdir(), "mossferry-database-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  // Evaluated code has no file of its own, so the module is named by its full URL. JSON.stringify
  // makes both strings valid literals, backslashes included.
  const script = `
    import { openDatabase } from ${JSON.stringify(new URL("./open-database.ts", import.meta.url).href)};
    const database = await openDatabase({ folder: ${JSON.stringify(folder)} });
    await database.asService((sql) => sql.query("insert into auth.users (email) values ('kept')"));
    console.log("committed");`;
  const owner = spawn(process.execPath, ["--input-type=module", "--eval", script], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // The child prints only after its commit, so from here on the row is written and the folder
  // locked.
  await once(owner.stdout, "data");
  await expect(openDatabase({ folder })).rejects.toThrow(`in use by process ${owner.pid}`);
  // SIGKILL gives the child no chance to remove its lock file. Once it has exited, the next open
  // finds that process gone and takes the folder over.
  owner.kill("SIGKILL");
  await once(owner, "exit");

  for (const expected of [["kept"], ["kept", "later"]]) {
    const database = await openDatabase({ folder });
    const { rows } = await database.asService((sql) =>
      sql.query<{ email: string }>("select email from auth.users order by email"),
    );
    expect(rows.map(({ email }) => email)).toEqual(expected);
    await database.asService((sql) =>
      sql.query("insert into auth.users (email) values ('later') on conflict do nothing"),
    );
    await database.close();
  }
});

test("failed work leaves nothing behind, neither rows nor the caller's rights", async () => {
  const database = await openDatabase();
  onTestFinished(() => database.close());
  const failing = database.asService(async (sql) => {
    await sql.query("insert into auth.users (email) values ('half')");
    throw new Error("stopped");
  });
  await expect(failing).rejects.toThrow("stopped");
  // The last read below would be denied too if the anon role outlasted its transaction.
  const visitor = database.as({ role: "anon" }, (sql) => sql.query("select * from auth.users"));
  await expect(visitor).rejects.toThrow("permission denied");
  expect((await database.asService((sql) => sql.query("select * from auth.users"))).rows).toEqual([]);
});

test("any number of different statements can run, each with values of its own kinds", async () => {
  const database = await openDatabase();
  onTestFinished(() => database.close());
  const values = [7, "ü", null, true, new Date(5), ["a", null], { b: [1] }];
  const types = ["int", "text", "text", "bool", "timestamptz", "text[]", "jsonb"];
  const kinds = types.map((type, index) => `$${index + 1}::${type} as "${index}"`);
  await database.asService(async (sql) => {
    // The index makes each text a new one. At 500 known texts the prepared statements are dropped,
    // which happens here at index 500 and again at 1,000.
    for (let index = 0; index < 1_100; index += 1) {
      const { rows } = await sql.query(`select ${kinds}, ${index} as last`, values);
      expect(rows).toEqual([{ ...values, last: index }]);
    }
  });
});
