import { syncFailures } from "#engine/language/failures/sync-failures.ts";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import type { CanvasView } from "#engine/shared/event-hub.ts";
import { createError } from "#engine/shared/failures.ts";
import { type CloudMergeResult, looksDifferent } from "#engine/store/cloud/cloud-merge.ts";
import type { CloudSnapshot } from "#engine/store/cloud/merge-state.ts";
import type { WorkspaceState } from "#engine/store/records/workspace-state.ts";
import { findCard } from "#engine/store/repository/card-positions.ts";
import { collectCompletionNotices, type FindCard } from "./completion-notices.ts";
import { deliverPendingCompletions } from "./exchange-read-receipts.ts";
import type { ConnectedSession } from "./sync-connection.ts";
import type { SyncRevisions } from "./sync-revisions.ts";
import type { SyncedCodebases } from "./sync-session.ts";
import type { SyncStatus, SyncStatusBoard } from "./sync-status.ts";
import type { SyncStage } from "./sync-trace.ts";
import type { AttachmentTransfer } from "./transfer/attachment-transfer.ts";
import { pullFullSnapshot } from "./transfer/pull.ts";
import { clearStaleRemoteTombstones, pushPendingTombstones } from "./transfer/push-deletions.ts";
import { pushPendingRows, type RowPush } from "./transfer/push-rows.ts";

type PendingReason = SyncStatus["pendingReason"];

/** What one sync works with. */
export interface SyncRun {
  readonly session: ConnectedSession;
  /** Takes in the cloud's changes too; otherwise it only uploads. */
  readonly full: boolean;
  readonly status: SyncStatusBoard;
  readonly files: AttachmentTransfer;
  readonly codebases: SyncedCodebases | null;
  readonly revisions: SyncRevisions;
  /** Notices of turns that ended elsewhere, by id. What cannot be delivered now waits here for the next run. */
  readonly notices: Map<string, ConversationNotice>;
  /** Turns that ended earlier are no news, unless this device saw them running. */
  readonly noticesSince: number;
  enter(stage: SyncStage): void;
  /** The cloud brought something that the interface shows. */
  onDataChanged(): void;
  onRemoteNotice(notice: ConversationNotice): void;
  /** An upload must not wait for downloads. */
  isUploadWaiting(): boolean;
}

/** What a pass over all tables left undone. */
interface SyncPass {
  readonly unresolvedNodes: number;
  readonly conflicts: boolean;
  readonly push: RowPush;
}

/**
 * One sync. It returns what is left undone, or "called off" when the workspace began to serve another account during the
 * pull. Any failure ends it; what was done until then stays done.
 */
export const runSync = async (run: SyncRun): Promise<PendingReason | "called off"> => {
  const { session, full } = run;
  run.enter("prepare-local");
  await session.repo.prepareSyncForUser(session.userId);

  let pass = await passOverTables(run, null);
  if (full && pass && isUnsettled(pass)) pass = await passOverTables(run, pass);
  if (!pass) return "called off";

  let missingFiles = 0;
  if (full) {
    run.enter("notifications");
    await deliverPendingCompletions(session, run.notices, run.onRemoteNotice, run.onDataChanged);
    run.enter("download-attachments");
    const { missing, issues, warning } = await run.files.downloadMissingAttachments(session, run.isUploadWaiting);
    run.status.update({ attachmentIssues: issues, warning });
    missingFiles = missing;
  }

  run.enter("check-secrets");
  if (pass.push.failure) throw pass.push.failure;
  if (pass.push.blockedSecrets > 0) throw createError(syncFailures.keysUnreadable);
  run.enter("complete");
  if (pass.unresolvedNodes > 0) return "missing-records";
  if (missingFiles > 0) return "attachments";
  return pass.conflicts ? "remote-updates" : null;
};

const isUnsettled = ({ unresolvedNodes, conflicts }: SyncPass): boolean => unresolvedNodes > 0 || conflicts;

/** Down, merged, and up again. Null when the sync is called off. */
const passOverTables = async (run: SyncRun, previous: SyncPass | null): Promise<SyncPass | null> => {
  const { session } = run;
  const merge = run.full ? await takeInCloud(run, previous) : nothingMerged;
  if (!merge) return null;
  run.enter("push-records");
  const push = await pushPendingRows(session, run.files);
  run.enter("push-deletions");
  const areDeletionsAccepted = await pushPendingTombstones(session);
  run.enter("cleanup-remote");
  await clearStaleRemoteTombstones(session, merge.staleRemoteTombstones);
  return { unresolvedNodes: merge.unresolvedNodes, conflicts: push.conflicts || !areDeletionsAccepted, push };
};

const nothingMerged: CloudMergeResult = { changed: false, unresolvedNodes: 0, staleRemoteTombstones: [] };

const takeInCloud = async (run: SyncRun, previous: SyncPass | null): Promise<CloudMergeResult | null> => {
  const { session, revisions } = run;
  const { client, userId } = session;
  const { emptiedCanvases } = await session.repo.read((state) => state);
  run.enter("read-revisions");
  // Read first: what is written during the pull must look new to the next one.
  const current = await revisions.read(client, userId);
  const missing = previous?.push.conflicts ? 0 : revisions.missing(current);
  if (missing > 0) {
    // What a later sync still finds missing is so for good, and keeps no canvas.
    if (!previous) await session.repo.dropEmptiedCanvases(emptiedCanvases);
    return { ...nothingMerged, unresolvedNodes: missing };
  }
  // Files have no revisions, and no table tells more of a missing one when it is read again.
  const { pendingReason } = run.status.current;
  const mayLackRows = previous !== null || pendingReason === "missing-records" || pendingReason === "remote-updates";
  const tables = mayLackRows ? null : revisions.changed(current);
  run.enter("pull-snapshot");
  const snapshot = await pullFullSnapshot(session, previous?.push.conflictingNodes ?? new Set(), tables);
  if (!(await session.isCurrent())) return null;
  run.enter("merge-local");
  const { repo } = session;
  const attachments = await repo.allAttachmentRefs();
  const canvases = await repo.listCanvases();
  const merge = await mergeWithNotices(run, snapshot);
  if (merge.unresolvedNodes === 0) await repo.dropEmptiedCanvases(emptiedCanvases);
  session.arrivedCards.clear();
  if (merge.unresolvedNodes === 0) revisions.commit(userId, current, tables === null);
  else if (tables === null) revisions.setMissing(current, merge.unresolvedNodes);
  run.enter("cleanup-local");
  await run.files.removeUnreferencedAttachments(session, attachments);
  await detachDeletedCanvases(run, canvases);
  return merge;
};

const mergeWithNotices = async (run: SyncRun, snapshot: CloudSnapshot): Promise<CloudMergeResult> => {
  const { repo, userId, signal } = run.session;
  const before = await repo.read((state) => state);
  const buildNotices = collectCompletionNotices(snapshot.nodes, cardFinder(before), run.noticesSince);
  let merge: CloudMergeResult | undefined;
  try {
    merge = await repo.applyCloudSnapshot(snapshot, userId, signal);
    return merge;
  } finally {
    // A large merge that ends halfway keeps what it has, and no later pull brings that again.
    const after = await repo.read((state) => state);
    if (merge?.changed ?? looksDifferent(before, after)) run.onDataChanged();
    const notices = buildNotices(cardFinder(after), after.settings.conversationReadReceipts);
    for (const notice of notices) run.notices.set(notice.id, notice);
  }
};

const cardFinder =
  ({ nodes }: WorkspaceState): FindCard =>
  (id) =>
    findCard(nodes, id);

const detachDeletedCanvases = async (
  { session, codebases }: SyncRun,
  before: readonly Pick<CanvasView, "id">[],
): Promise<void> => {
  const kept = new Set((await session.repo.listCanvases()).map(({ id }) => id));
  const deleted = before.filter(({ id }) => !kept.has(id));
  await attemptAction("清理已被云同步删除画布的 Codebase ", () =>
    Promise.all(deleted.map(({ id }) => codebases?.detachCanvas(id))),
  );
};
