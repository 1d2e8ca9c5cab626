import type { SyncStatus } from "#engine/backend/sync/sync-status.ts";
import { getLanguage, pickText } from "#engine/language/language-store.ts";
import { translateError } from "#engine/language/translate-error.ts";
import { formatRelativeTime, syncPendingReasonText } from "#ui/shared/text-formats.ts";

/** The state of the sync in a few words: the worst that there is to say. */
export const syncLabel = (status: SyncStatus | null | undefined): string => {
  if (status?.error)
    return status.syncing ? pickText("正在重试同步…", "Retrying sync…") : pickText("同步出错", "Sync error");
  if (status?.pendingReason) return pickText("等待继续同步", "Sync pending");
  if (status?.warning) return pickText("部分附件需恢复", "Some attachments need recovery");
  if (status?.syncing) return pickText("同步中…", "Syncing…");
  if (status?.lastSyncAt) return `${pickText("已同步", "Synced")} · ${formatRelativeTime(status.lastSyncAt)}`;
  return pickText("等待同步", "Waiting to sync");
};

/** Empty while all is well. Beside an error, the promise that the sync will go on by itself is left out. */
export const syncDetails = ({ error, pendingReason, warning }: SyncStatus): string =>
  [
    error ? translateError(error) : pendingReason && syncPendingReasonText(pendingReason, getLanguage()),
    warning && translateError(warning),
  ]
    .filter(Boolean)
    .join("\n\n");
