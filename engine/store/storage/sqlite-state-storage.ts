import type { SqliteConnection, SqliteRow } from "#engine/platform/sqlite-connection.ts";
import { memoizeSuccess } from "#engine/shared/async.ts";
import { slicesByWeight } from "#engine/shared/slices.ts";
import type { WorkspaceState } from "../records/workspace-state.ts";
import type { StateStorage } from "../repository/state-storage.ts";
import { recordsFromRows, sizesQuery, snapshotStatements, stateFieldsFromRows } from "./sqlite-rows.ts";
import { prepareSchema } from "./sqlite-schema.ts";
import { recordListNames } from "./stored-records.ts";

/** A workspace in a phone's SQLite database. */
export class SqliteStateStorage implements StateStorage {
  readonly #connection: SqliteConnection;
  /** Whether the tables hold what was loaded or saved last, and nothing else. */
  #inStep = false;

  private constructor(connection: SqliteConnection) {
    this.#connection = connection;
  }

  /** The same storage for the same connection, for as long as the page lives. */
  static open(connection: SqliteConnection): Promise<SqliteStateStorage> {
    const open = openers.get(connection) ?? memoizeSuccess(() => SqliteStateStorage.initialize(connection));
    openers.set(connection, open);
    return open();
  }

  static async initialize(connection: SqliteConnection): Promise<SqliteStateStorage> {
    await prepareSchema(connection);
    return new SqliteStateStorage(connection);
  }

  /** The account that the stored workspace belongs to. */
  async readOwner(): Promise<string | null> {
    return stateFieldsFromRows(undefined, await this.#metadataRow()).boundUserId;
  }

  async load(): Promise<WorkspaceState> {
    const canvases = await this.#connection.query("SELECT * FROM canvases ORDER BY updated_at DESC");
    const nodes = await this.#readInPortions("nodes");
    const providers = await this.#connection.query("SELECT * FROM providers ORDER BY created_at ASC");
    const [settings] = await this.#connection.query("SELECT value_json FROM settings WHERE id = 1");
    const memories = await this.#readInPortions("memories");
    const lists = {
      canvases: recordsFromRows("canvases", canvases),
      nodes: recordsFromRows("nodes", nodes).toSorted((one, other) => one.createdAt - other.createdAt),
      providers: recordsFromRows("providers", providers),
      memories: recordsFromRows("memories", memories).toSorted((one, other) => other.updatedAt - one.updatedAt),
    };
    const rows = { canvases, nodes, providers, memories };
    // A row that gave no record would stay for ever if only changes were written.
    this.#inStep = settings !== undefined && recordListNames.every((name) => lists[name].length === rows[name].length);
    return { schemaVersion: 5, ...lists, ...stateFieldsFromRows(settings, await this.#metadataRow()) };
  }

  async save(previous: WorkspaceState, next: WorkspaceState): Promise<void> {
    await this.#connection.executeSet(snapshotStatements(previous, next, this.#inStep));
    this.#inStep = true;
  }

  /**
   * The phone builds each answer several times over before the page has it, and a year of cards is more than its memory
   * holds. The rows come as they lie in the file: in any other order each portion would read all of it.
   */
  async #readInPortions(table: "nodes" | "memories"): Promise<readonly SqliteRow[]> {
    const sizes = await this.#connection.query(sizesQuery(table));
    const rows: SqliteRow[] = [];
    for (const portion of slicesByWeight(sizes, ({ size }) => Number(size), portionBytes)) {
      const [first, last] = [portion[0], portion.at(-1)].map((row) => Number(row?.place));
      const query = `SELECT * FROM ${table} WHERE rowid BETWEEN ${first} AND ${last} ORDER BY rowid`;
      for (const row of await this.#connection.query(query)) rows.push(row);
    }
    return rows;
  }

  async #metadataRow(): Promise<SqliteRow | undefined> {
    const [row] = await this.#connection.query("SELECT value_json FROM app_metadata WHERE id = 1");
    return row;
  }
}

const portionBytes = 2_000_000;

const openers = new WeakMap<SqliteConnection, () => Promise<SqliteStateStorage>>();
