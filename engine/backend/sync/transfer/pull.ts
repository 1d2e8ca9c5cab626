import { syncFailures } from "#engine/language/failures/sync-failures.ts";
import { mapWithConcurrency, type Wait } from "#engine/shared/async.ts";
import { failureText } from "#engine/shared/failures.ts";
import { hasCardOfDeletedCanvas } from "#engine/store/cloud/cloud-merge-deletions.ts";
import { syncKeyColumn } from "#engine/store/cloud/cloud-row.ts";
import type { CloudSnapshot } from "#engine/store/cloud/merge-state.ts";
import type { SyncedEntity } from "#engine/store/records/workspace-state.ts";
import { type BackendQuery, quoteFilterValue, type Row } from "../../http/backend-client.ts";
import { isUnanswered } from "../../http/unanswered.ts";
import { type FailureText, rowsOf, stepFailure, tableFailure } from "../backend-results.ts";
import type { SyncSession } from "../sync-session.ts";

const syncPageSize = 500;

export interface PullSession extends Pick<SyncSession, "client" | "repo"> {
  /** Aborts when sync is paused. */
  readonly signal: AbortSignal;
  readonly wait: Wait;
  readonly cardsPerRequest: number;
  /** By id, the cards that have come and are not merged yet. A pull that fails leaves them to the next. */
  readonly arrivedCards: Map<string, Row>;
}

/**
 * Reads the tables given, or all of them for null; the others stay empty. Of the cards, only those come that differ from
 * the ones here, and those forced. It brings all or fails: the merge would take a card whose parent got lost for a reply to
 * a deleted one.
 */
export const pullFullSnapshot = async (
  session: PullSession,
  forcedNodes: ReadonlySet<string>,
  tables: ReadonlySet<string> | null,
): Promise<CloudSnapshot> => {
  const ifWanted = async <Item>(table: string, pull: () => Promise<readonly Item[]>): Promise<readonly Item[]> =>
    tables === null || tables.has(table) ? pull() : [];
  const entity = (table: SyncedEntity) => ifWanted(table, () => pullEntity(session, table));
  const pulls = [
    entity("canvases"),
    entity("providers"),
    // A key is passed over while its provider has another endpoint here. A provider that changes may need it again.
    tables?.has("providers") ? pullEntity(session, "provider_secrets") : entity("provider_secrets"),
    ifWanted("nodes", () => findChangedCards(session, forcedNodes)),
    entity("memories"),
    entity("settings"),
    ifWanted("tombstones", () => pullTombstones(session)),
  ] as const;
  // No request may outlive the pull. Once all have ended, the first failure in this order is the one that counts.
  await Promise.allSettled(pulls);
  const [canvases, providers, provider_secrets, changedCards, memories, settings, tombstones] =
    await Promise.all(pulls);
  // Last, as they may take minutes, and only with all the rest can they be merged.
  const nodes = await pullCards(session, changedCards);
  const snapshot = { canvases, providers, provider_secrets, nodes, memories, settings, tombstones };
  if (!(await session.repo.read((state) => hasCardOfDeletedCanvas(state, snapshot)))) return snapshot;
  // Its canvas may have come back just before it, by an undo, after the canvases were read.
  return { ...snapshot, canvases: await pullEntity(session, "canvases") };
};

/** Every row of a table. */
export const pullEntity = (session: PullSession, table: SyncedEntity, columns = "*"): Promise<readonly Row[]> =>
  pullPages(session, table, columns, ["updated_at", syncKeyColumn[table]], tableFailure("拉取", table));

export const pullTombstones = (session: PullSession): Promise<readonly Row[]> =>
  pullPages(session, "tombstones", "*", ["deleted_at", "entity", "entity_id"], stepFailure("拉取", "删除记录"));

const nodeChunksAtOnce = 3;

/** The versions of the cards that are needed. Cards are long, so the versions of all come first. */
const findChangedCards = async (session: PullSession, forcedNodes: ReadonlySet<string>): Promise<readonly Row[]> => {
  const { repo } = session;
  const versions = await pullEntity(session, "nodes", "id,updated_at,status");
  const local = await repo.getNodeVersions();
  // The app may have been closed before it noted that a card had arrived. Sent again, the card would meet itself.
  const queued = await repo.read(({ outbox }) => outbox.flatMap(({ entity, id }) => (entity === "nodes" ? id : [])));
  const forced = new Set([...forcedNodes, ...queued]);
  return versions.filter((row) => forced.has(String(row.id)) || nodeNeedsPull(row, local.get(String(row.id))));
};

const pullCards = async (session: PullSession, versions: readonly Row[]): Promise<readonly Row[]> => {
  const { client, arrivedCards, cardsPerRequest } = session;
  const wanted = new Map(versions.map((row) => [String(row.id), row]));
  for (const [id, { status, updated_at }] of arrivedCards) {
    const version = wanted.get(id);
    if (!version || nodeNeedsPull(version, { status, updatedAt: Number(updated_at) })) arrivedCards.delete(id);
  }
  const missing = [...wanted.keys()].filter((id) => !arrivedCards.has(id));
  const chunks = Array.from({ length: Math.ceil(missing.length / cardsPerRequest) }, (_, index) =>
    missing.slice(index * cardsPerRequest, (index + 1) * cardsPerRequest),
  );
  await mapWithConcurrency(chunks, nodeChunksAtOnce, async (chunk) => {
    const query = () => client.from("nodes").select("*").in("id", chunk).limit(cardsPerRequest);
    const cards = await readRows(session, query, stepFailure("拉取", "变化的 nodes"));
    for (const card of cards) arrivedCards.set(String(card.id), card);
  });
  return [...arrivedCards.values()];
};

/** Whether the cloud has another version of a card. One whose turn still runs is always read. */
const nodeNeedsPull = (row: Row, known: Pick<Row, "status" | "updatedAt"> | undefined): boolean =>
  row.status === "streaming" || known?.status !== row.status || known?.updatedAt !== Number(row.updated_at);

/**
 * Reads a table page by page, each from the last row of the one before. The order begins with a time and is unique by the
 * columns after it, so rows of one time may lie on both sides of a border.
 */
const pullPages = async (
  session: PullSession,
  table: string,
  columns: string,
  order: readonly [time: string, ...key: string[]],
  failure: FailureText,
): Promise<readonly Row[]> => {
  const [, ...key] = order;
  // By key: a row that is written meanwhile moves on to a later page and comes again.
  const rows = new Map<string, Row>();
  const pageAfter = (border: string): BackendQuery<readonly Row[]> => {
    const query = session.client.from(table).select(columns);
    if (border) query.or(border);
    for (const column of order) query.order(column);
    return query.limit(syncPageSize);
  };
  const borders = new Set<string>();
  let border = "";
  while (!borders.has(border)) {
    borders.add(border);
    const page = await readRows(session, () => pageAfter(border), failure);
    for (const row of page) rows.set(JSON.stringify(key.map((column) => row[column])), row);
    const last = page.at(-1);
    if (!last || page.length < syncPageSize) return [...rows.values()];
    border = rowsAfter(last, order);
  }
  throw new Error(failure(failureText(syncFailures.samePageTwice)));
};

const retryAfterMs = [1_000, 3_000] as const;

/** On a line that swallows everything, the next sync is the better try. */
const patienceMs = 20_000;

/** Asks again when a request was lost, but not when it was refused. */
const readRows = async (
  { signal, wait }: PullSession,
  query: () => BackendQuery<readonly Row[]>,
  failure: FailureText,
): Promise<readonly Row[]> => {
  const startedAt = Date.now();
  for (const pause of retryAfterMs) {
    const response = await query();
    if (!isUnanswered(response) || Date.now() - startedAt > patienceMs) return rowsOf(response, failure);
    await wait(pause, signal);
  }
  return rowsOf(await query(), failure);
};

/** The condition for all that follows the row in this order. */
const rowsAfter = (row: Row, order: readonly string[]): string => {
  const values = order.map((column, index) =>
    index === 0 ? Number(row[column]) : quoteFilterValue(String(row[column])),
  );
  const same = order.map((column, index) => `${column}.eq.${values[index]}`);
  return order
    .map((column, index) => {
      const later = `${column}.gt.${values[index]}`;
      return index === 0 ? later : `and(${[...same.slice(0, index), later].join(",")})`;
    })
    .join(",");
};
