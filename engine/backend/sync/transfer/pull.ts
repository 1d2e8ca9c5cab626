import { syncFailures } from "#engine/language/failures/sync-failures.ts";
import { mapWithConcurrency } from "#engine/shared/async.ts";
import { failureText } from "#engine/shared/failures.ts";
import { hasCardOfDeletedCanvas } from "#engine/store/cloud/cloud-merge-deletions.ts";
import { syncKeyColumn } from "#engine/store/cloud/cloud-row.ts";
import type { CloudSnapshot } from "#engine/store/cloud/merge-state.ts";
import type { Node, SyncedEntity } from "#engine/store/records/workspace-state.ts";
import { type BackendClient, quoteFilterValue, type Row } from "../../http/backend-client.ts";
import { type FailureText, rowsOf, stepFailure, tableFailure } from "../backend-results.ts";
import type { SyncSession } from "../sync-session.ts";

const syncPageSize = 500;

export interface Pull {
  readonly snapshot: CloudSnapshot;
  /** Why some cards did not come; null when all did. Those that did are whole and can be merged. */
  readonly failure: unknown;
}

/**
 * Reads the tables given, or all of them for null; the others stay empty. Of the cards, only those come that differ from
 * the ones here, and those forced.
 */
export const pullFullSnapshot = async (
  session: SyncSession,
  forcedNodes: ReadonlySet<string>,
  tables: ReadonlySet<string> | null,
): Promise<Pull> => {
  const { client } = session;
  const ifWanted = async <Item>(table: string, pull: () => Promise<readonly Item[]>): Promise<readonly Item[]> =>
    tables === null || tables.has(table) ? pull() : [];
  const entity = (table: SyncedEntity) => ifWanted(table, () => pullEntity(client, table));
  const pulls = [
    entity("canvases"),
    entity("providers"),
    // A key is passed over while its provider has another endpoint here. A provider that changes may need it again.
    tables?.has("providers") ? pullEntity(client, "provider_secrets") : entity("provider_secrets"),
    ifWanted("nodes", () => findChangedCards(session, forcedNodes)),
    entity("memories"),
    entity("settings"),
    ifWanted("tombstones", () => pullTombstones(client)),
  ] as const;
  // No request may outlive the pull. Once all have ended, the first failure in this order is the one that counts.
  await Promise.allSettled(pulls);
  const [canvases, providers, provider_secrets, changedCards, memories, settings, tombstones] =
    await Promise.all(pulls);
  // Last, as they may take minutes, and only with all the rest can they be merged.
  const { nodes, failure } = await pullCards(client, changedCards);
  const snapshot = { canvases, providers, provider_secrets, nodes, memories, settings, tombstones };
  if (!(await session.repo.read((state) => hasCardOfDeletedCanvas(state, snapshot)))) return { snapshot, failure };
  // Its canvas may have come back just before it, by an undo, after the canvases were read.
  return { snapshot: { ...snapshot, canvases: await pullEntity(client, "canvases") }, failure };
};

/** Every row of a table. */
export const pullEntity = (client: BackendClient, table: SyncedEntity, columns = "*"): Promise<readonly Row[]> =>
  pullPages(client, table, columns, ["updated_at", syncKeyColumn[table]], tableFailure("拉取", table));

export const pullTombstones = (client: BackendClient): Promise<readonly Row[]> =>
  pullPages(client, "tombstones", "*", ["deleted_at", "entity", "entity_id"], stepFailure("拉取", "删除记录"));

const nodeChunkSize = 100;
const nodeChunksAtOnce = 3;

/** The ids of the cards that are needed. Cards are long, so the versions of all come first. */
const findChangedCards = async (
  { client, repo }: Pick<SyncSession, "client" | "repo">,
  forcedNodes: ReadonlySet<string>,
): Promise<readonly string[]> => {
  const versions = await pullEntity(client, "nodes", "id,updated_at,status");
  const local = await repo.getNodeVersions();
  // The app may have been closed before it noted that a card had arrived. Sent again, the card would meet itself.
  const queued = await repo.read(({ outbox }) => outbox.flatMap(({ entity, id }) => (entity === "nodes" ? id : [])));
  const forced = new Set([...forcedNodes, ...queued]);
  return versions
    .filter((row) => forced.has(String(row.id)) || nodeNeedsPull(row, local.get(String(row.id))))
    .map((row) => String(row.id));
};

const pullCards = async (
  client: BackendClient,
  ids: readonly string[],
): Promise<{ readonly nodes: readonly Row[]; readonly failure: unknown }> => {
  const chunks = Array.from({ length: Math.ceil(ids.length / nodeChunkSize) }, (_, index) =>
    ids.slice(index * nodeChunkSize, (index + 1) * nodeChunkSize),
  );
  const nodes: Row[] = [];
  const pulls = mapWithConcurrency(chunks, nodeChunksAtOnce, async (chunk) => {
    const response = await client.from("nodes").select("*").in("id", chunk).limit(nodeChunkSize);
    nodes.push(...rowsOf(response, stepFailure("拉取", "变化的 nodes")));
  });
  const failure = await pulls.then(
    () => null,
    (error: unknown) => error,
  );
  return { nodes, failure };
};

/** Whether the cloud has another version of a card. One whose turn still runs is always read. */
const nodeNeedsPull = (row: Row, local: Pick<Node, "status" | "updatedAt"> | undefined): boolean =>
  row.status === "streaming" || local?.status !== row.status || local?.updatedAt !== Number(row.updated_at);

/**
 * Reads a table page by page, each from the last row of the one before. The order begins with a time and is unique by the
 * columns after it, so rows of one time may lie on both sides of a border.
 */
const pullPages = async (
  client: BackendClient,
  table: string,
  columns: string,
  order: readonly [time: string, ...key: string[]],
  failure: FailureText,
): Promise<readonly Row[]> => {
  const [, ...key] = order;
  // By key: a row that is written meanwhile moves on to a later page and comes again.
  const rows = new Map<string, Row>();
  const borders = new Set<string>();
  let border = "";
  while (!borders.has(border)) {
    borders.add(border);
    const query = client.from(table).select(columns);
    if (border) query.or(border);
    for (const column of order) query.order(column);
    const page = rowsOf(await query.limit(syncPageSize), failure);
    for (const row of page) rows.set(JSON.stringify(key.map((column) => row[column])), row);
    const last = page.at(-1);
    if (!last || page.length < syncPageSize) return [...rows.values()];
    border = rowsAfter(last, order);
  }
  throw new Error(failure(failureText(syncFailures.samePageTwice)));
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
