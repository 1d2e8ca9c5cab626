import { type CloudRow, syncKeyColumn } from "#engine/store/cloud/cloud-row.ts";
import { isMergedSettingKey } from "#engine/store/cloud/setting-mergers.ts";
import type { PendingRow, ProviderSecretUpload } from "#engine/store/cloud/sync-snapshot.ts";
import { inOrderOfUpload } from "#engine/store/cloud/upload-order.ts";
import { keyOf } from "#engine/store/records/mutation-log.ts";
import { isUnfinishedTurn } from "#engine/store/records/unfinished-turns.ts";
import type { OutboxEntry, SyncedEntity } from "#engine/store/records/workspace-state.ts";
import type { BackendClient, Row, RowQuery } from "../../http/backend-client.ts";
import { reasonOf, rowsOf, stepError, tableFailure } from "../backend-results.ts";
import { formatSyncError } from "../sync-errors.ts";
import { requireCurrent, type SyncSession } from "../sync-session.ts";
import { type AttachmentTransfer, LostAttachmentError } from "./attachment-transfer.ts";
import { writeRow } from "./conditional-write.ts";

export interface RowPush {
  /** The cloud holds later versions of some rows. These stay queued until they were pulled. */
  readonly conflicts: boolean;
  readonly conflictingNodes: ReadonlySet<string>;
  /** How many API keys cannot be read now. */
  readonly blockedSecrets: number;
  /** What held a card back while all else went on. The sync must fail with it at its end. */
  readonly failure: Error | null;
}

/** Uploads what has changed here, one row after the other. */
export const pushPendingRows = async (session: SyncSession, files: AttachmentTransfer): Promise<RowPush> => {
  const { repo, userId } = session;
  const { rows } = await repo.getSyncSnapshot(userId);
  const pushed: OutboxEntry[] = [];
  const lost: OutboxEntry[] = [];
  const heldBack = new Set<string>();
  let blockedSecrets = 0;
  let failure: Error | null = null;
  try {
    for (const { entry, row, blocked } of inOrderOfUpload(rows)) {
      if (blocked) {
        blockedSecrets += 1;
      } else if (isKeyOfLostProvider(entry, lost)) {
        lost.push(entry);
      } else if (isReplyTo(row, heldBack)) {
        heldBack.add(entry.id);
      } else if (!(await isOvertaken(session, entry))) {
        try {
          // Without a row the record is gone, and its deletion travels by itself.
          const isInCloud = row === null || (await pushRow(session, files, entry.entity, row));
          if (isInCloud) pushed.push(entry);
          else if (!(await isOvertaken(session, entry))) lost.push(entry);
        } catch (error) {
          if (!(error instanceof LostAttachmentError)) throw error;
          failure ??= error;
          if (!(await isCardInCloud(session, entry.id))) heldBack.add(entry.id);
        }
      }
    }
  } finally {
    // Also when the sync was paused meanwhile: these rows have arrived.
    if ((await repo.boundAccountId()) === userId) await repo.clearPushedRows(pushed);
  }
  const conflictingNodes = new Set(lost.filter(({ entity }) => entity === "nodes").map(({ id }) => id));
  return { conflicts: lost.length > 0, conflictingNodes, blockedSecrets, failure };
};

/** Read receipts and the inbox also go up beside the syncs. To lose to this device's own next row is no conflict. */
const isOvertaken = async ({ repo }: SyncSession, entry: OutboxEntry): Promise<boolean> => {
  if (entry.entity !== "settings" || !isMergedSettingKey(entry.id)) return false;
  const queued = await repo.read(({ outbox }) => outbox.find((other) => keyOf(other) === keyOf(entry)));
  return queued?.queuedAt !== entry.queuedAt;
};

/** A key is of use only to the endpoint that its provider had here. */
const isKeyOfLostProvider = ({ entity, id }: OutboxEntry, lost: readonly OutboxEntry[]): boolean =>
  entity === "provider_secrets" && lost.some((other) => other.entity === "providers" && other.id === id);

/** Other devices cannot place a reply without the card that it answers, and would look for that for ever. */
const isReplyTo = (row: PendingRow["row"], cards: ReadonlySet<string>): boolean =>
  row !== null && "parent_id" in row && row.parent_id !== null && cards.has(row.parent_id);

/** An earlier version of a card is enough for its replies. */
const isCardInCloud = async (session: SyncSession, id: string): Promise<boolean> => {
  await requireCurrent(session);
  const rows = rowsOf(await session.client.from("nodes").select("id").eq("id", id), tableFailure("推送", "nodes"));
  return rows.length > 0;
};

const pushRow = async (
  session: SyncSession,
  files: AttachmentTransfer,
  entity: SyncedEntity,
  row: CloudRow | ProviderSecretUpload,
): Promise<boolean> => {
  if ("attachments_json" in row) await files.uploadAttachments(session, row.attachments_json);
  const { seed_only, ...columns }: Row = { ...row };
  const isSeed = seed_only === 1;
  const isInCloud = await pushRowIfNewer(session.client, entity, columns, isSeed, () => requireCurrent(session));
  if (isInCloud && isSeed) await session.repo.markProviderSecretSeeded(String(columns.provider_id), row.updated_at);
  return isInCloud;
};

/**
 * True when the cloud now holds this row; false when it keeps a later one, or with `insertOnly` any at all.
 * `beforeRequest` may still call it off.
 */
export const pushRowIfNewer = (
  client: BackendClient,
  table: SyncedEntity,
  row: object,
  insertOnly = false,
  beforeRequest: () => Promise<void> = async () => {},
): Promise<boolean> => {
  const columns: Row = { ...row };
  const key = syncKeyColumn[table];
  return writeRow({
    update: async () => {
      await beforeRequest();
      const query = client.from(table).update(row).eq(key, String(columns[key]));
      return whereReplaceable(query, table, columns).select(key);
    },
    insert: async () => {
      await beforeRequest();
      return client.from(table).insert(row);
    },
    insertOnly,
    failure: (response) => {
      const label = table === "settings" ? `settings (${columns.key})` : table;
      const error = { ...response.error, message: reasonOf(response) };
      const reason = formatSyncError(error, response.status === 0 ? undefined : response);
      return stepError(tableFailure("推送", label)(reason), response);
    },
  });
};

/** The later version wins. Of a card, a finished answer also wins over an unfinished one, whatever the times. */
const whereReplaceable = (query: RowQuery, table: SyncedEntity, row: Row): RowQuery => {
  const time = Number(row.updated_at ?? 0);
  if (table === "nodes" && row.status === "done") return query.or(`updated_at.lt.${time},status.eq.streaming`);
  const older = query.lt("updated_at", time);
  const isUnfinished = table === "nodes" && isUnfinishedTurn({ status: row.status, error: row.error });
  return isUnfinished ? older.neq("status", "done") : older;
};
