import { useEffect, useState } from "react";
import type { SyncStatus } from "#engine/backend/sync/sync-status.ts";

/** How the sync of the account on screen stands; undefined until the engine has said, null when it could not. */
export const useSyncStatus = (): SyncStatus | null | undefined => {
  const [status, setStatus] = useState<SyncStatus | null>();
  useEffect(() => {
    // An event that came meanwhile is newer.
    const takeFirst = (first: SyncStatus | null): void => setStatus((known) => known ?? first);
    api.sync.status().then(takeFirst, () => takeFirst(null));
    return api.events.onSyncStatus(setStatus);
  }, []);
  return status;
};
