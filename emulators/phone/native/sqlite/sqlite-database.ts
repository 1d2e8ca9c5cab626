import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";
import { type PhonePlatform, PluginFailure } from "../../bridge/plugin-calls.ts";
import { scriptStatements } from "./sqlite-script.ts";

export interface SetItem {
  readonly statement: string;
  readonly values: readonly unknown[];
}

/** One database file as the phone's plugin treats it: its transactions, its bindings, its reading of scripts. */
export class SqliteDatabase {
  readonly #file: string;
  readonly #platform: PhonePlatform;
  #database: DatabaseSync | null = null;

  constructor(file: string, platform: PhonePlatform) {
    this.#file = file;
    this.#platform = platform;
  }

  get isOpen(): boolean {
    return this.#database !== null;
  }

  open(): void {
    if (this.#database) return;
    this.#database = new DatabaseSync(this.#file);
    // Without waiting for the disk a commit still survives the end of this process, and tests run at memory's speed.
    this.#database.exec("PRAGMA synchronous = OFF");
  }

  close(): void {
    this.#database?.close();
    this.#database = null;
  }

  execute(script: string, transaction: boolean): Changes {
    return this.#change(transaction, (database) => {
      for (const statement of scriptStatements(script, this.#platform)) {
        // Of several statements on one line Android runs the first.
        if (this.#platform === "android") database.prepare(statement).run();
        else database.exec(statement);
      }
    });
  }

  executeSet(set: readonly SetItem[], transaction: boolean): Changes {
    requireMemory(set.flatMap(({ values }) => values));
    return this.#change(transaction, (database) => {
      const prepared = new Map<string, StatementSync>();
      for (const { statement: text, values } of set) {
        const statement = prepared.get(text) ?? database.prepare(text);
        prepared.set(text, statement);
        statement.run(...this.#bound(values));
      }
    });
  }

  query(statement: string, values: readonly unknown[]): readonly object[] {
    const rows = rowsOf(this.#opened.prepare(statement), this.#bound(values));
    requireMemory(rows.flatMap((row) => Object.values(row)));
    return rows;
  }

  get #opened(): DatabaseSync {
    if (!this.#database) throw new PluginFailure("database not opened");
    return this.#database;
  }

  #change(transaction: boolean, work: (database: DatabaseSync) => void): Changes {
    const database = this.#opened;
    const before = totalChanges(database);
    if (transaction) database.exec("BEGIN EXCLUSIVE");
    try {
      work(database);
      if (transaction) database.exec("COMMIT");
    } catch (error) {
      if (database.isTransaction) database.exec("ROLLBACK");
      throw error;
    }
    return { changes: totalChanges(database) - before };
  }

  /** Android binds whole numbers as integers, iOS binds every number as a real one; a TEXT column shows the difference. */
  #bound(values: readonly unknown[]): readonly SQLInputValue[] {
    return values.map((value) => {
      if (typeof value === "string" || value === null) return value;
      if (typeof value !== "number") throw new PluginFailure("Object not implemented");
      return this.#platform === "android" && Number.isSafeInteger(value) ? BigInt(value) : value;
    });
  }
}

/** In characters, for one call or one answer. The phone holds either several times over while it crosses the bridge. */
const heldAtOnce = 20_000_000;

/** A phone closes the app here, without a word to the page. */
const requireMemory = (values: readonly unknown[]): void => {
  const length = values.reduce<number>((sum, value) => sum + (typeof value === "string" ? value.length : 8), 0);
  if (length > heldAtOnce) throw new PluginFailure(`OutOfMemoryError: ${length} characters at once`);
};

interface Changes {
  readonly changes: number;
}

const totalChanges = (database: DatabaseSync): number =>
  Number(database.prepare("SELECT total_changes() AS count").get()?.count);

const rowsOf = (statement: StatementSync, values: readonly SQLInputValue[]): readonly object[] => {
  try {
    return statement.all(...values);
  } catch (error) {
    if (!(error instanceof Error && "code" in error && error.code === "ERR_OUT_OF_RANGE")) throw error;
    // Integers beyond what a page can hold lose their last digits on the way, as on a phone.
    statement.setReadBigInts(true);
    return statement.all(...values).map(withNumbers);
  }
};

const withNumbers = (row: Readonly<Record<string, unknown>>): object =>
  Object.fromEntries(
    Object.entries(row).map(([column, value]) => [column, typeof value === "bigint" ? Number(value) : value]),
  );
