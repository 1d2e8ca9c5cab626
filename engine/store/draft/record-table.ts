import { isSameJson } from "#engine/shared/plain-data.ts";

type KeyOf<Row> = (row: Row) => string | null;

/**
 * A list of records opened up for bulk work: each is found by its id at once, so that a job over many records costs as
 * much as there are records, and not their square. The index is made when the first record is looked up.
 */
export class RecordTable<Row extends object> {
  readonly #rows: readonly Row[];
  readonly #idOf: (row: Row) => string;
  readonly #groups = new Map<KeyOf<Row>, Map<string | null, Set<string>>>();
  #byId: Map<string, Row> | null = null;
  #changed = false;

  constructor(rows: readonly Row[], idOf: (row: Row) => string) {
    this.#rows = rows;
    this.#idOf = idOf;
  }

  get(id: string): Row | undefined {
    return this.#index().get(id);
  }

  has(id: string): boolean {
    return this.#index().has(id);
  }

  /** Replaces the record of the same id in its place, or appends it. An equal one leaves all as it is. */
  set(row: Row): void {
    const id = this.#idOf(row);
    const current = this.#index().get(id);
    if (current && isSameRecord(current, row)) return;
    this.#index().set(id, row);
    for (const [keyOf, groups] of this.#groups) addToGroup(groups, keyOf(row), id);
    this.#changed = true;
  }

  delete(id: string): boolean {
    const deleted = this.#index().delete(id);
    this.#changed ||= deleted;
    return deleted;
  }

  /** The records with that key, which is found at once too. Pass the same function each time: it names the index. */
  where(keyOf: KeyOf<Row>, key: string): readonly Row[] {
    let groups = this.#groups.get(keyOf);
    if (!groups) {
      groups = new Map();
      for (const [id, row] of this.#index()) addToGroup(groups, keyOf(row), id);
      this.#groups.set(keyOf, groups);
    }
    // Groups keep the ids of records that have gone or changed their key.
    return Array.from(groups.get(key) ?? [], (id) => this.get(id)).filter(
      (row): row is Row => row !== undefined && keyOf(row) === key,
    );
  }

  /** The list as it is now; the original one while nothing changed. */
  list(): readonly Row[] {
    return this.#changed ? [...this.#index().values()] : this.#rows;
  }

  #index(): Map<string, Row> {
    this.#byId ??= new Map(this.#rows.map((row) => [this.#idOf(row), row]));
    return this.#byId;
  }
}

const addToGroup = (groups: Map<string | null, Set<string>>, key: string | null, id: string): void => {
  const ids = groups.get(key);
  if (ids) ids.add(id);
  else groups.set(key, new Set([id]));
};

const isSameRecord = (one: object, other: object): boolean => {
  const values: Readonly<Record<string, unknown>> = { ...one };
  const fields = Object.entries(other);
  return (
    fields.length === Object.keys(one).length && fields.every(([field, value]) => isSameJson(values[field], value))
  );
};
