import { syncFailures } from "#engine/language/failures/sync-failures.ts";
import { createError } from "#engine/shared/failures.ts";
import { isPlainObject } from "#engine/shared/plain-data.ts";
import type { BackendClient, BackendResult, Row } from "../http/backend-client.ts";
import { requireSuccess, rowsOf } from "./backend-results.ts";

/** By table, a text that changes with every write to it. */
export type TableRevisions = Readonly<Record<string, string>>;

/** Five minutes: how long a missing function stays unasked, a full pull holds and cached rows live. */
const holdsMs = 300_000;

/** Knows which tables of the cloud have changed since they were last merged, so that a quiet cloud costs one request. */
export class SyncRevisions {
  readonly #now: () => number;
  #owner = "";
  #applied: TableRevisions | null = null;
  #reconciledAt = 0;
  /** When all tables were last read and cards still lacked others. */
  #incomplete: IncompleteRead | null = null;
  /** When the backend last said that it has no revisions. */
  #unsupportedAt = Number.NEGATIVE_INFINITY;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** Null when the backend has no revisions to tell. */
  async read(client: BackendClient, owner: string): Promise<TableRevisions | null> {
    this.#serve(owner);
    if (stillHolds(this.#unsupportedAt, this.#now())) return null;
    const response = await client.rpc("sync_revisions");
    if (isMissingFunction(response)) {
      this.#unsupportedAt = this.#now();
      return null;
    }
    requireSuccess(response);
    if (!isTableRevisions(response.data)) throw createError(syncFailures.revisionsInvalid);
    return response.data;
  }

  /** The tables to pull; null for all of them, which also happens from time to time whatever the revisions say. */
  changed(revisions: TableRevisions | null): ReadonlySet<string> | null {
    const applied = this.#applied;
    if (!revisions || !applied || !stillHolds(this.#reconciledAt, this.#now())) return null;
    return changedTables(applied, revisions);
  }

  /** All tables were read as of these revisions, and so many cards wait for what the cloud does not have. */
  setMissing(revisions: TableRevisions | null, count: number): void {
    this.#incomplete = revisions && { revisions, count, at: this.#now() };
  }

  /** How many cards still wait, as nothing has been written since. 0 when it takes another look to tell. */
  missing(revisions: TableRevisions | null): number {
    const known = this.#incomplete;
    if (!revisions || !known || !stillHolds(known.at, this.#now())) return 0;
    return changedTables(known.revisions, revisions).size === 0 ? known.count : 0;
  }

  /** The tables were merged as of these revisions; all of them for a full reconcile. */
  commit(owner: string, revisions: TableRevisions | null, fullReconcile: boolean): void {
    if (owner !== this.#owner || !revisions) return;
    this.#applied = { ...revisions };
    if (fullReconcile || this.#reconciledAt === 0) this.#reconciledAt = this.#now();
  }

  #serve(owner: string): void {
    if (owner === this.#owner) return;
    this.#owner = owner;
    this.#applied = null;
    this.#reconciledAt = 0;
    this.#incomplete = null;
  }
}

interface IncompleteRead {
  readonly revisions: TableRevisions;
  readonly count: number;
  readonly at: number;
}

const changedTables = (before: TableRevisions, after: TableRevisions): ReadonlySet<string> =>
  new Set(Object.keys({ ...before, ...after }).filter((table) => before[table] !== after[table]));

/** Reads rows of settings, and asks for them anew only when the cloud's settings have changed. */
export class SettingsRowCache {
  readonly #now: () => number;
  readonly #revisions: SyncRevisions;
  #cached: CachedRows | null = null;

  constructor(now: () => number = Date.now) {
    this.#now = now;
    this.#revisions = new SyncRevisions(now);
  }

  /** Returns no row for a setting that the cloud does not have. */
  async read(client: BackendClient, owner: string, keys: readonly string[]): Promise<readonly Row[]> {
    const revision = (await this.#revisions.read(client, owner))?.settings;
    const cached = this.#cached;
    if (
      cached?.owner === owner &&
      cached.revision === revision &&
      stillHolds(cached.at, this.#now()) &&
      keys.every((key) => cached.keys.includes(key))
    ) {
      return cached.rows.filter((row) => keys.some((key) => key === row.key));
    }
    const rows = rowsOf(await client.from("settings").select("*").in("key", keys).eq("user_id", owner));
    this.#cached = revision === undefined ? null : { owner, revision, at: this.#now(), keys, rows };
    return rows;
  }
}

interface CachedRows {
  readonly owner: string;
  /** As it was before the rows were read, so that a change in between is noticed. */
  readonly revision: string;
  readonly at: number;
  readonly keys: readonly string[];
  readonly rows: readonly Row[];
}

/** A clock that is set back, by a day perhaps, must not add to the time. */
const stillHolds = (since: number, now: number): boolean => Math.abs(now - since) < holdsMs;

const isTableRevisions = (data: unknown): data is TableRevisions =>
  isPlainObject(data) && Object.values(data).every((revision) => typeof revision === "string");

/** Backends of earlier days lack the function. To the client, an empty "not found" is a success without content. */
const isMissingFunction = ({ status, data, error }: BackendResult<unknown>): boolean =>
  status === 404 || (status === 204 && !data && !error) || error?.code === "PGRST202" || error?.code === "42883";
