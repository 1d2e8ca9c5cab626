/*
 * Brings a SQLite database to the tables that the row statements expect, whether it is new or was
 * made by an earlier version. The script creates missing tables and indexes, then missing columns
 * are added one at a time, and last the cards without a time of change get one. The settings and
 * the metadata each fit in a single row, which the check on id = 1 enforces.
 */
import type { SqliteConnection } from "#engine/platform/sqlite-connection.ts";

/**
 * No table refers to another, so that a row disappears only when it is deleted itself. Each statement ends its line with
 * its semicolon and holds no other: phones cut the script there.
 */
const sqliteSchema = `
PRAGMA foreign_keys = ON;
CREATE TABLE IF NOT EXISTS canvases (
  id TEXT PRIMARY KEY NOT NULL,
  title TEXT NOT NULL,
  auto_name_pending INTEGER NOT NULL DEFAULT 0,
  web_search INTEGER NOT NULL DEFAULT 1,
  response_media_enabled INTEGER NOT NULL DEFAULT 0,
  thinking_enabled INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS nodes (
  id TEXT PRIMARY KEY NOT NULL,
  canvas_id TEXT NOT NULL,
  parent_id TEXT,
  user_message TEXT NOT NULL,
  assistant_message TEXT NOT NULL,
  model TEXT NOT NULL,
  provider_id TEXT NOT NULL,
  status TEXT NOT NULL,
  error TEXT,
  usage_json TEXT,
  position_json TEXT,
  size_json TEXT,
  attachments_json TEXT NOT NULL DEFAULT '[]',
  sources_json TEXT NOT NULL DEFAULT '[]',
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_android_nodes_canvas ON nodes(canvas_id);
CREATE INDEX IF NOT EXISTS idx_android_nodes_parent ON nodes(parent_id);
CREATE TABLE IF NOT EXISTS providers (
  id TEXT PRIMARY KEY NOT NULL,
  type TEXT NOT NULL,
  name TEXT NOT NULL,
  base_url TEXT,
  has_key INTEGER NOT NULL DEFAULT 0,
  models_json TEXT NOT NULL DEFAULT '[]',
  enabled INTEGER NOT NULL DEFAULT 1,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS settings (
  id INTEGER PRIMARY KEY NOT NULL CHECK (id = 1),
  value_json TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS memories (
  id TEXT PRIMARY KEY NOT NULL,
  content TEXT NOT NULL,
  source_canvas_id TEXT NOT NULL,
  source_node_id TEXT,
  branch_json TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_android_memories_canvas ON memories(source_canvas_id);
CREATE TABLE IF NOT EXISTS app_metadata (
  id INTEGER PRIMARY KEY NOT NULL CHECK (id = 1),
  value_json TEXT NOT NULL
);
`;

/** Creates what is missing, and adds the columns that databases of earlier versions lack. */
export const prepareSchema = async (connection: SqliteConnection): Promise<void> => {
  // IF NOT EXISTS lets the script run again, but it leaves a table that is already there as it
  // stands, so new columns have to come from the loop below.
  await connection.execute(sqliteSchema);
  for (const [table, added] of Object.entries(addedColumns)) {
    const present = new Set((await connection.query(`PRAGMA table_info(${table})`)).map(({ name }) => name));
    for (const [column, definition] of Object.entries(added)) {
      // SQLite rejects a column that exists already, hence the look at table_info first. Names
      // cannot be bound as values, so they are put into the text from the constant below.
      if (!present.has(column)) await connection.execute(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`);
    }
  }
  // Needs the column that the loop may just have added with 0 in every row. A card created at 12
  // gets 12; left at 0, it would lose to any dated copy in a merge.
  await connection.run("UPDATE nodes SET updated_at = created_at WHERE updated_at = 0", []);
};

/**
 * A column added later belongs both here and in the script. SQLite adds a NOT NULL column only
 * with a default that is not null, which is why updated_at has one here and none in the script.
 */
const addedColumns = {
  canvases: {
    auto_name_pending: "INTEGER NOT NULL DEFAULT 0",
    response_media_enabled: "INTEGER NOT NULL DEFAULT 0",
    thinking_enabled: "INTEGER NOT NULL DEFAULT 0",
  },
  memories: { branch_json: "TEXT" },
  nodes: { updated_at: "INTEGER NOT NULL DEFAULT 0" },
} as const;
