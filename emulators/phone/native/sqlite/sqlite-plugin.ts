import { existsSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import {
  type PhonePlatform,
  PluginFailure,
  type PluginMethods,
  type PluginOptions,
  requiredText,
  unimplemented,
} from "../../bridge/plugin-calls.ts";
import { type ReturnMode, type SetItem, SqliteDatabase } from "./sqlite-database.ts";

/**
 * The native side of the public SQLite plugin, over files in a folder, or in memory without one. Its connections belong
 * to the phone and not to the page: after a reload they are still there, and creating one again fails.
 */
export const createSqlitePlugin = (folder: string | null, platform: PhonePlatform = "android") => {
  const connections = new Map<string, SqliteDatabase>();
  if (folder) mkdirSync(folder, { recursive: true, mode: 0o700 });

  const fileOf = (name: string): string => {
    if (!/^[\w-][\w.-]*$/.test(name)) throw new PluginFailure(`Not a database name: ${name}`);
    return folder ? join(folder, `${name}SQLite.db`) : ":memory:";
  };

  const connected = (options: PluginOptions, readOnly = options.readonly === true): SqliteDatabase => {
    const name = databaseName(options);
    const database = connections.get(connectionKey(name, readOnly));
    if (!database) throw new PluginFailure(`No available connection for database ${name}`);
    return database;
  };

  const writable = (options: PluginOptions): SqliteDatabase => {
    const database = connected(options, false);
    if (options.readonly === true) throw new PluginFailure("not allowed in read-only mode");
    if (!database.isOpen) throw new PluginFailure(`database ${databaseName(options)} not opened`);
    return database;
  };

  const closeAll = (): void => {
    for (const database of connections.values()) database.close();
    connections.clear();
  };

  const methods = {
    echo: (options) => ({ value: options.value }),

    createConnection: (options) => {
      const name = databaseName(options);
      const key = connectionKey(name, options.readonly === true);
      if (connections.has(key)) throw new PluginFailure(`Connection ${name} already exists`);
      if (options.encrypted === true) {
        throw new PluginFailure("Database cannot be encrypted as 'No Encryption' set in capacitor.config");
      }
      connections.set(key, new SqliteDatabase(fileOf(name), options.readonly === true, platform));
    },
    closeConnection: (options) => {
      connected(options).close();
      connections.delete(connectionKey(databaseName(options), options.readonly === true));
    },
    /** The page tells which connections it knows. A page that has just loaded knows none, and all are closed. */
    checkConnectionsConsistency: ({ dbNames, openModes }) => {
      if (!Array.isArray(dbNames) || !Array.isArray(openModes)) {
        throw new PluginFailure("No dbNames or openModes given");
      }
      const known = new Set(dbNames.map((name, index) => `${openModes[index]}_${name}`));
      const isConsistent = known.size > 0 && [...known].every((key) => connections.has(key));
      if (!isConsistent) closeAll();
      for (const [key, database] of connections) {
        if (known.has(key)) continue;
        database.close();
        connections.delete(key);
      }
      return { result: isConsistent };
    },

    open: (options) => connected(options).open(),
    close: (options) => {
      const database = connected(options);
      const name = databaseName(options);
      if (!database.isOpen) throw new PluginFailure(`database ${name} not opened`);
      if (database.inTransaction) throw new PluginFailure(`database ${name} failed to close still in transaction`);
      database.close();
    },
    isDBOpen: (options) => ({ result: connected(options).isOpen }),

    execute: (options) => {
      const script = requiredText(options, "statements", "Must provide raw SQL statements");
      return { changes: { changes: writable(options).execute(script, options.transaction !== false) } };
    },
    executeSet: (options) => {
      const set = statementSet(options.set);
      return { changes: writable(options).executeSet(set, options.transaction !== false, returnMode(options)) };
    },
    run: (options) => {
      const statement = requiredText(options, "statement", "Must provide a SQL statement");
      const values = listOfValues(options);
      return { changes: writable(options).run(statement, values, options.transaction !== false, returnMode(options)) };
    },
    query: (options) => {
      const statement = requiredText(options, "statement", "Must provide a SQL statement");
      const values = listOfValues(options);
      const database = connected(options);
      if (!database.isOpen) throw new PluginFailure(`database ${databaseName(options)} not opened`);
      const rows = database.query(statement, values);
      return { values: platform === "ios" && rows[0] ? [{ ios_columns: Object.keys(rows[0]) }, ...rows] : rows };
    },

    beginTransaction: (options) => {
      writable(options).begin();
      return { changes: { changes: 0 } };
    },
    commitTransaction: (options) => {
      writable(options).commit();
      return { changes: { changes: 0 } };
    },
    rollbackTransaction: (options) => {
      writable(options).rollback();
      return { changes: { changes: 0 } };
    },
    isTransactionActive: (options) => ({ result: writable(options).inTransaction }),

    getVersion: (options) => {
      const [row] = connected(options).query("PRAGMA user_version", []);
      return { version: (row as { user_version: number }).user_version };
    },
    getTableList: (options) => {
      const tables = "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%' ORDER BY name";
      return { values: (connected(options).query(tables, []) as readonly { name: string }[]).map(({ name }) => name) };
    },
    isTableExists: (options) => {
      const table = requiredText(options, "table", "Must provide a table name");
      const sameName = "SELECT name FROM sqlite_master WHERE type = 'table' AND name = ?";
      return { result: connected(options).query(sameName, [table]).length > 0 };
    },
    getUrl: (options) => ({ url: `file://${fileOf(databaseName(options))}` }),

    isDBExists: (options) => {
      connected(options);
      return { result: existsSync(fileOf(databaseName(options))) };
    },
    isDatabase: (options) => ({ result: existsSync(fileOf(databaseName(options))) }),
    getDatabaseList: () => {
      const files = folder ? readdirSync(folder).filter((file) => file.endsWith("SQLite.db")) : [];
      if (files.length === 0) throw new PluginFailure("No databases available ");
      return { values: files };
    },
    deleteDatabase: (options) => {
      connected(options, false).close();
      rmSync(fileOf(databaseName(options)), { force: true });
    },

    isInConfigEncryption: () => ({ result: false }),
    isInConfigBiometricAuth: () => ({ result: false }),
    isSecretStored: () => ({ result: false }),
    isDatabaseEncrypted: () => ({ result: false }),
  } satisfies PluginMethods;

  return { methods: withCallNames(methods), close: closeAll };
};

const connectionKey = (name: string, readOnly: boolean): string => `${readOnly ? "RO" : "RW"}_${name}`;

const databaseName = (options: PluginOptions): string =>
  requiredText(options, "database", "Must provide a database name").replace(/\.db$/, "");

const returnMode = ({ returnMode = "no" }: PluginOptions): ReturnMode => {
  if (returnMode === "no" || returnMode === "one" || returnMode === "all") return returnMode;
  throw unimplemented(`returnMode "${returnMode}"`);
};

const listOfValues = ({ values }: PluginOptions): readonly unknown[] => {
  if (!Array.isArray(values)) throw new PluginFailure("Must provide an Array of values");
  return values;
};

const statementSet = (set: unknown): readonly SetItem[] => {
  if (!Array.isArray(set)) throw new PluginFailure("Must provide a set of SQL statements");
  if (set.length === 0) throw new PluginFailure("Must provide a non-empty set of SQL statements");
  if (!set.every(isSetItem)) throw new PluginFailure("Must provide a set as Array of {statement,values}");
  return set;
};

/** Any further field is refused too. */
const isSetItem = (item: unknown): item is SetItem =>
  typeof item === "object" &&
  item !== null &&
  "statement" in item &&
  typeof item.statement === "string" &&
  "values" in item &&
  Array.isArray(item.values) &&
  Object.keys(item).length === 2;

/** The plugin's messages begin with the call's name: "CreateConnection: …". */
const withCallNames = <Methods extends PluginMethods>(methods: Methods): Methods =>
  Object.fromEntries(
    Object.entries(methods).map(([name, method]) => [
      name,
      (options: PluginOptions) => {
        try {
          return method(options);
        } catch (error) {
          if (error instanceof PluginFailure && error.code) throw error;
          const message = error instanceof Error ? error.message : String(error);
          throw new PluginFailure(`${name[0]?.toUpperCase()}${name.slice(1)}: ${message}`);
        }
      },
    ]),
  ) as Methods;
