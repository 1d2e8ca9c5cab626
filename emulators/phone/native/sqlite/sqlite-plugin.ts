/*
 * Answers the page's database calls by finding a named connection and handing it the checked
 * arguments. Connections sit in one map that all calls share: a name has to be created, then
 * opened, before statements can run on it. Checks of the arguments happen here, while
 * transactions, binding and the reading of scripts are left to SqliteDatabase. Errors leave
 * through one wrapper that adds the call's name.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import {
  type PhonePlatform,
  PluginFailure,
  type PluginMethods,
  type PluginOptions,
  requiredText,
} from "../../bridge/plugin-calls.ts";
import { type SetItem, SqliteDatabase } from "./sqlite-database.ts";

/**
 * The native side of the public SQLite plugin, over files in a folder, or in memory without one. Its connections belong
 * to the phone and not to the page: after a reload they are still there, and creating one again fails.
 */
export const createSqlitePlugin = (folder: string | null, platform: PhonePlatform = "android") => {
  // Keyed by the name without its ".db" ending. An entry stays from createConnection until
  // closeAll, whether or not its database was opened.
  const connections = new Map<string, SqliteDatabase>();
  if (folder) mkdirSync(folder, { recursive: true, mode: 0o700 });

  const fileOf = (name: string): string => {
    // Without slashes and without a leading dot, a name cannot leave the folder: "notes" becomes
    // notesSQLite.db, while "../out" is refused.
    if (!/^[\w-][\w.-]*$/.test(name)) throw new PluginFailure(`Not a database name: ${name}`);
    return folder ? join(folder, `${name}SQLite.db`) : ":memory:";
  };

  // Finding a connection does not mean that it is open; a statement on one that was only created
  // fails in SqliteDatabase.
  const connected = (options: PluginOptions): SqliteDatabase => {
    const name = databaseName(options);
    const database = connections.get(name);
    if (!database) throw new PluginFailure(`No available connection for database ${name}`);
    return database;
  };

  const closeAll = (): void => {
    for (const database of connections.values()) database.close();
    connections.clear();
  };

  const methods = {
    /** The page tells which connections it knows. One that has just loaded knows none, and all are closed. */
    checkConnectionsConsistency: ({ dbNames }) => {
      if (!Array.isArray(dbNames)) throw new PluginFailure("No dbNames or openModes given");
      // The length is checked because every() is true for an empty list, which would let a newly
      // loaded page keep old connections. A single unknown name also closes them all.
      const result = dbNames.length > 0 && dbNames.every((name) => connections.has(name));
      if (!result) closeAll();
      return { result };
    },
    createConnection: (options) => {
      const name = databaseName(options);
      if (connections.has(name)) throw new PluginFailure(`Connection ${name} already exists`);
      if (options.encrypted === true || options.readonly === true) {
        throw new PluginFailure("The emulated phone has no encrypted and no read-only connections");
      }
      // The name is checked before the entry is stored, so a refused name leaves the map as it
      // was. No file is touched until open.
      connections.set(name, new SqliteDatabase(fileOf(name), platform));
    },
    isDBOpen: (options) => ({ result: connected(options).isOpen }),
    open: (options) => connected(options).open(),

    execute: (options) => {
      const script = requiredText(options, "statements", "Must provide raw SQL statements");
      // The inner object carries the count: three inserted rows give { changes: { changes: 3 } }.
      // A transaction is used unless the page passes false, which a script with its own BEGIN
      // needs, as SQLite does not nest them.
      return { changes: { changes: connected(options).execute(script, options.transaction !== false) } };
    },
    executeSet: (options) => {
      const set = statementSet(options.set);
      return { changes: connected(options).executeSet(set, options.transaction !== false) };
    },
    run: (options) => {
      // A single statement goes as a set of one, so it gets the same binding, memory limit and
      // transaction as executeSet.
      const set = [{ statement: statementOf(options), values: valuesOf(options) }];
      return { changes: connected(options).executeSet(set, options.transaction !== false) };
    },
    query: (options) => {
      const rows = connected(options).query(statementOf(options), valuesOf(options));
      // On iOS a row with the column names comes first, so two rows arrive as three values. An
      // empty result stays empty, as there is no row to take the names from.
      return { values: platform === "ios" && rows[0] ? [{ ios_columns: Object.keys(rows[0]) }, ...rows] : rows };
    },
  } satisfies PluginMethods;

  return { methods: withCallNames(methods), close: closeAll };
};

/**
 * "notes" and "notes.db" therefore mean the same connection and the same file.
 */
const databaseName = (options: PluginOptions): string =>
  requiredText(options, "database", "Must provide a database name").replace(/\.db$/, "");

const statementOf = (options: PluginOptions): string =>
  requiredText(options, "statement", "Must provide a SQL statement");

/**
 * A statement without parameters still needs an empty array.
 */
const valuesOf = ({ values }: PluginOptions): readonly unknown[] => {
  if (!Array.isArray(values)) throw new PluginFailure("Must provide an Array of values");
  return values;
};

const statementSet = (set: unknown): readonly SetItem[] => {
  if (!Array.isArray(set)) throw new PluginFailure("Must provide a set of SQL statements");
  if (set.length === 0) throw new PluginFailure("Must provide a non-empty set of SQL statements");
  // One malformed item refuses the whole set before any of its statements runs.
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
        // This catches only what is thrown during the call itself, which is enough while the
        // methods are synchronous. A method that returned a promise would reject without the
        // prefix.
        try {
          return method(options);
        } catch (error) {
          // Errors of SQLite itself end up here too and leave as a PluginFailure, with their
          // message kept behind the prefix.
          const message = error instanceof Error ? error.message : String(error);
          throw new PluginFailure(`${name[0]?.toUpperCase()}${name.slice(1)}: ${message}`);
        }
      },
    ]),
  ) as Methods;
