import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";
import { type PhonePlatform, PluginFailure } from "../../bridge/plugin-calls.ts";
import { scriptStatements } from "./sqlite-script.ts";

export interface Changes {
  readonly changes: number;
  readonly lastId: number;
  /** What a RETURNING clause gave, when the caller asked for it. */
  readonly values: readonly unknown[];
}

export type ReturnMode = "no" | "one" | "all";

/** One database file as the phone's plugin treats it: its transactions, its bindings, its reading of scripts. */
export class SqliteDatabase {
  readonly #file: string;
  readonly #readOnly: boolean;
  readonly #platform: PhonePlatform;
  #database: DatabaseSync | null = null;

  constructor(file: string, readOnly: boolean, platform: PhonePlatform) {
    this.#file = file;
    this.#readOnly = readOnly;
    this.#platform = platform;
  }

  get isOpen(): boolean {
    return this.#database !== null;
  }

  open(): void {
    if (this.#database) return;
    this.#database = new DatabaseSync(this.#file, { readOnly: this.#readOnly });
    // Without waiting for the disk a commit still survives the end of this process, and tests run at memory's speed.
    this.#database.exec("PRAGMA synchronous = OFF");
  }

  close(): void {
    this.#database?.close();
    this.#database = null;
  }

  get inTransaction(): boolean {
    return this.#opened.isTransaction;
  }

  begin(): void {
    if (this.inTransaction) throw new PluginFailure("Failed in beginTransactionAlready in transaction");
    this.#opened.exec("BEGIN EXCLUSIVE");
  }

  commit(): void {
    if (!this.inTransaction) throw new PluginFailure("Failed in commitTransactionNo transaction active");
    this.#opened.exec("COMMIT");
  }

  rollback(): void {
    if (this.inTransaction) this.#opened.exec("ROLLBACK");
  }

  /** Runs a script and answers how many rows it changed. */
  execute(script: string, transaction: boolean): number {
    return this.#counted(transaction, () => {
      for (const statement of scriptStatements(script, this.#platform)) {
        if (this.#platform === "android") this.#opened.prepare(statement).run();
        else this.#opened.exec(statement);
      }
      return [];
    }).changes;
  }

  run(statement: string, values: readonly unknown[], transaction: boolean, returning: ReturnMode): Changes {
    const bound = values.map((value) => this.#bindable(value));
    return this.#counted(transaction, () => runOne(this.#opened.prepare(statement), bound, returning));
  }

  /** Each item's values are one row, or a list of rows for the same statement. */
  executeSet(set: readonly SetItem[], transaction: boolean, returning: ReturnMode): Changes {
    const prepared = new Map<string, StatementSync>();
    return this.#counted(transaction, () => {
      const answered: unknown[] = [];
      for (const { statement: text, values } of set) {
        const statement = prepared.get(text) ?? this.#opened.prepare(text);
        prepared.set(text, statement);
        const rows = Array.isArray(values[0]) ? (values as readonly (readonly unknown[])[]) : [values];
        for (const row of rows) {
          const bound = row.map((value) => this.#bindable(value));
          answered.push(...runOne(statement, bound, returning));
        }
      }
      return answered;
    });
  }

  query(statement: string, values: readonly unknown[]): readonly unknown[] {
    const bound = values.map((value) => this.#bindable(value));
    return readRows(this.#opened.prepare(statement), bound);
  }

  get #opened(): DatabaseSync {
    if (!this.#database) throw new PluginFailure("Database not opened");
    return this.#database;
  }

  #counted(transaction: boolean, work: () => readonly unknown[]): Changes {
    const before = this.#counter("total_changes()");
    if (transaction) this.begin();
    try {
      const values = work();
      if (transaction) this.commit();
      return {
        changes: this.#counter("total_changes()") - before,
        lastId: this.#counter("last_insert_rowid()"),
        values,
      };
    } catch (error) {
      if (transaction) this.rollback();
      throw error;
    }
  }

  #counter(name: string): number {
    return Number(this.#opened.prepare(`SELECT ${name} AS value`).get()?.value);
  }

  /** Android binds whole numbers as integers, iOS binds every number as a real one; a TEXT column shows the difference. */
  #bindable(value: unknown): SQLInputValue {
    switch (typeof value) {
      case "string":
        return value;
      case "number":
        return this.#platform === "android" && Number.isSafeInteger(value) ? BigInt(value) : value;
      case "boolean":
        return value ? 1 : 0;
      default:
        if (value === null || value === undefined) return null;
        if (isBuffer(value)) return Uint8Array.from(value.data);
        throw new PluginFailure("Object not implemented");
    }
  }
}

export interface SetItem {
  readonly statement: string;
  readonly values: readonly unknown[];
}

const runOne = (
  statement: StatementSync,
  values: readonly SQLInputValue[],
  returning: ReturnMode,
): readonly unknown[] => {
  if (returning === "no") {
    statement.run(...values);
    return [];
  }
  const rows = readRows(statement, values);
  return returning === "one" ? rows.slice(0, 1) : rows;
};

const readRows = (statement: StatementSync, values: readonly SQLInputValue[]): readonly unknown[] => {
  const blobColumns = new Set<string>();
  const rows = rowsOf(statement, values);
  for (const row of rows) {
    for (const column in row) if (row[column] instanceof Uint8Array) blobColumns.add(column);
  }
  // The bridge carries JSON: bytes arrive as a list of numbers.
  return blobColumns.size === 0
    ? rows
    : rows.map((row) => mapValues(row, (value) => (value instanceof Uint8Array ? [...value] : value)));
};

/** Integers beyond what a page can hold lose their last digits on the way, as on a phone. */
const rowsOf = (statement: StatementSync, values: readonly SQLInputValue[]): readonly Record<string, unknown>[] => {
  try {
    return statement.all(...values);
  } catch (error) {
    if (!(error instanceof Error && "code" in error && error.code === "ERR_OUT_OF_RANGE")) throw error;
    statement.setReadBigInts(true);
    const rows = statement.all(...values);
    return rows.map((row) => mapValues(row, (value) => (typeof value === "bigint" ? Number(value) : value)));
  }
};

const mapValues = (row: Record<string, unknown>, change: (value: unknown) => unknown): Record<string, unknown> =>
  Object.fromEntries(Object.entries(row).map(([column, value]) => [column, change(value)]));

const isBuffer = (value: object): value is { readonly data: readonly number[] } =>
  "type" in value && value.type === "Buffer" && "data" in value && Array.isArray(value.data);
