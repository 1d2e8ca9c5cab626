import { memoizeSuccess } from "#engine/shared/async.ts";
import type { SqliteConnection, SqliteRow, SqliteValue } from "./sqlite-connection.ts";

/** What is used of the SQLite plugin's connection manager. */
export interface SqliteManager {
  checkConnectionsConsistency(): Promise<unknown>;
  isConnection(name: string, readonly: boolean): Promise<{ readonly result?: boolean }>;
  retrieveConnection(name: string, readonly: boolean): Promise<PluginConnection>;
  createConnection(
    name: string,
    encrypted: boolean,
    mode: string,
    version: number,
    readonly: boolean,
  ): Promise<PluginConnection>;
}

interface PluginConnection {
  isDBOpen(): Promise<{ readonly result?: boolean }>;
  open(): Promise<void>;
  execute(script: string): Promise<unknown>;
  query(statement: string): Promise<{ readonly values?: readonly SqliteRow[] }>;
  run(statement: string, values: SqliteValue[], transaction: boolean): Promise<unknown>;
  executeSet(set: { statement: string; values: SqliteValue[] }[], transaction: boolean): Promise<unknown>;
}

/**
 * Opens databases by name, each once. Before the first, the plugin compares its connections with the native side's, which
 * outlive a reload of the page.
 */
export const createSqliteOpener = (
  loadManager: () => Promise<SqliteManager>,
): ((name: string) => Promise<SqliteConnection>) => {
  const checkedManager = memoizeSuccess(async () => {
    const manager = await loadManager();
    await manager.checkConnectionsConsistency();
    return manager;
  });
  const openers = new Map<string, () => Promise<SqliteConnection>>();
  return (name) => {
    const open = openers.get(name) ?? memoizeSuccess(async () => openDatabase(await checkedManager(), name));
    openers.set(name, open);
    return open();
  };
};

const openDatabase = async (manager: SqliteManager, name: string): Promise<SqliteConnection> => {
  const { result: known } = await manager.isConnection(name, false);
  const connection = known
    ? await manager.retrieveConnection(name, false)
    : await manager.createConnection(name, false, "no-encryption", 1, false);
  const { result: open } = await connection.isDBOpen();
  if (!open) await connection.open();
  return {
    execute: async (script) => void (await connection.execute(script)),
    query: async (statement) => (await connection.query(statement)).values ?? [],
    // Told nothing, the plugin opens a transaction of its own.
    run: async (statement, values) => void (await connection.run(statement, [...values], false)),
    executeSet: async (statements) => {
      // The plugin refuses an empty set, and items with further fields.
      if (statements.length === 0) return;
      const set = statements.map(({ statement, values }) => ({ statement, values: [...values] }));
      await connection.executeSet(set, true);
    },
  };
};
