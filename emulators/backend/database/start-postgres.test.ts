/*
 * Checks the database engine in memory, with one instance shared by both tests. The first applies
 * growing lists of migrations, the second rewrites rows and watches the size of their table.
 */
import type { PGlite } from "@electric-sql/pglite";
import { afterAll, beforeAll, expect, test } from "vitest";
import { applySchema, schemaFiles } from "./apply-schema.ts";
import { cleanUp } from "./background-work.ts";
import { startPostgres } from "./start-postgres.ts";

let postgres: PGlite;
beforeAll(async () => {
  postgres = await startPostgres(undefined);
});
afterAll(() => postgres.close());

test("a database takes each migration of a later version once, whole or not at all", async () => {
  const file = (version: string, text: string) => ({ version, text });
  const later = [...schemaFiles(), file("later", "create table public.later (id int); insert into later values (1)")];
  await applySchema(postgres, later);
  // The delete works and the create fails. That row 1 is still there afterwards proves that the
  // delete was rolled back with it.
  const broken = file("latest", "delete from later; create table public.later (id int)");
  await expect(applySchema(postgres, [...later, broken])).rejects.toThrow("already exists");
  expect((await postgres.query("select id from later")).rows).toEqual([{ id: 1 }]);
  // The failed version was not recorded, so "latest" may come again with another text, while
  // "later" is skipped and does not create its table twice.
  await applySchema(postgres, [...later, file("latest", "insert into later values (2)")]);
  expect((await postgres.query("select id from later")).rows).toEqual([{ id: 1 }, { id: 2 }]);
});

test("rows that are written over and over do not fill the disk", async () => {
  await postgres.exec("create table public.reports (text text); insert into reports values ('')");
  const sizes: number[] = [];
  for (let round = 0; round < 4; round += 1) {
    for (let index = 0; index < 100; index += 1) {
      await postgres.query(
        "update reports set text = (select string_agg(random()::text, '') from generate_series(1, 1000))",
      );
    }
    // The engine passes its counts on once a second.
    await postgres.query("select pg_stat_force_next_flush()");
    await cleanUp(postgres);
    const { rows } = await postgres.query<{ size: number }>("select pg_total_relation_size('reports')::int as size");
    sizes.push(rows[0]?.size ?? 0);
  }
  // The first round sets the measure. If old row versions were not reclaimed, the fourth size
  // would be near four times the first.
  expect(Math.max(...sizes)).toBeLessThan(1.5 * (sizes[0] ?? 0));
});
