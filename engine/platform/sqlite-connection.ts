/** One open database. Rows come as objects keyed by column name. */
export interface SqliteConnection {
  /** Runs a script of several statements. */
  execute(script: string): Promise<void>;
  query(statement: string): Promise<readonly SqliteRow[]>;
  /** Runs one statement outside any transaction. */
  run(statement: string, values: readonly SqliteValue[]): Promise<void>;
  /** Runs all statements as one transaction: either all take effect or none. An empty list does nothing. */
  executeSet(statements: readonly SqliteStatement[]): Promise<void>;
}

export type SqliteRow = Readonly<Record<string, unknown>>;

export type SqliteValue = string | number | null;

export interface SqliteStatement {
  readonly statement: string;
  readonly values: readonly SqliteValue[];
}
