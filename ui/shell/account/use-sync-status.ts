import { useEffect, useState } from "react";
import type { SyncStatus } from "#engine/backend/sync/sync-status.ts";

/** How the sync of the account on screen stands; null until the engine has said. */
export const useSyncStatus = (): SyncStatus | null => {
  const [status, setStatus] = useState<SyncStatus | null>(null);
  useEffect(() => {
    api.sync.status().then(
      // An event that came meanwhile is newer.
      (first) => setStatus((known) => known ?? first),
      // Only a change of account makes this fail, and that takes the view away.
      () => undefined,
    );
    return api.events.onSyncStatus(setStatus);
  }, []);
  return status;
};
