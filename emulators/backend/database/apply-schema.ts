import { readdirSync, readFileSync } from "node:fs";
import type { PGlite } from "@electric-sql/pglite";

/**
 * The platform's own surroundings come first, then the migrations that a hosted project runs as well, and last what its
 * settings attach to their tables.
 */
const folders = [
  new URL("./platform/", import.meta.url),
  new URL("../../../supabase/migrations/", import.meta.url),
  new URL("./webhooks/", import.meta.url),
];

export interface SchemaFile {
  readonly version: string;
  readonly text: string;
}

/** Runs every SQL file that this database has not seen yet, each as one transaction. */
export const applySchema = async (postgres: PGlite, files = schemaFiles()): Promise<void> => {
  await postgres.exec(`
    create schema if not exists supabase_migrations;
    create table if not exists supabase_migrations.schema_migrations (version text primary key);
  `);
  const { rows } = await postgres.query<{ version: string }>(
    "select version from supabase_migrations.schema_migrations",
  );
  const applied = new Set(rows.map((row) => row.version));
  for (const { version, text } of files) {
    if (applied.has(version)) continue;
    await postgres.transaction(async (sql) => {
      await sql.exec(text);
      await sql.query("insert into supabase_migrations.schema_migrations values ($1)", [version]);
    });
  }
};

export const schemaFiles = (): readonly SchemaFile[] =>
  folders.flatMap((folder) =>
    readdirSync(folder)
      .filter((name) => name.endsWith(".sql"))
      .sort()
      .map((name) => ({ version: name.replace(/\.sql$/, ""), text: readFileSync(new URL(name, folder), "utf8") })),
  );
