import { useEffect, useState } from "react";
import type { AuthStatus } from "#engine/backend/session/auth-service.ts";
import type { AccountSummary } from "#engine/backend/session/session-manager.ts";
import type { SyncStatus } from "#engine/backend/sync/sync-status.ts";
import { pickText } from "#engine/language/language-store.ts";
import { createSerialQueue } from "#engine/shared/async.ts";
import { messageOf } from "#engine/shared/errors.ts";

export interface DeviceAccounts {
  /** Null until they have been read. */
  readonly accounts: readonly AccountSummary[] | null;
  readonly status: AuthStatus | null;
  /** Why the last reading failed. What was known before stays. */
  readonly failure: string | null;
  /** Never fails. */
  refresh(): Promise<void>;
}

/** Who is signed in on this device, read again whenever the engine tells of a sign-in or the end of a sync. */
export const useDeviceAccounts = (): DeviceAccounts => {
  const [accounts, setAccounts] = useState<DeviceAccounts["accounts"]>(null);
  const [status, setStatus] = useState<AuthStatus | null>(null);
  const [failure, setFailure] = useState<string | null>(null);

  const read = async (): Promise<void> => {
    try {
      // The accounts first: they are known without a network, which the status needs.
      setAccounts(await api.auth.accounts());
      setStatus(await api.auth.status());
      setFailure(null);
    } catch (error) {
      setFailure(messageOf(error) || pickText("无法读取登录状态", "Unable to read sign-in status"));
    }
  };
  const [refresh] = useState(() => withoutBacklog(read));

  useEffect(() => {
    void refresh();
    const onSyncStatus = ({ syncing }: SyncStatus): void => {
      if (!syncing) void refresh();
    };
    const stops = [api.events.onAuthResult(refresh), api.events.onSyncStatus(onSyncStatus)];
    return () => {
      for (const stop of stops) stop();
    };
  }, [refresh]);

  return { accounts, status, failure, refresh };
};

/**
 * All who ask during one reading share the next. On a network that hangs each takes many seconds, and a switch or a
 * sign-out would wait in the engine's queue behind every one of them.
 */
const withoutBacklog = (read: () => Promise<void>): (() => Promise<void>) => {
  const queue = createSerialQueue();
  let next: Promise<void> | null = null;
  return () => {
    next ??= queue(() => {
      next = null;
      return read();
    });
    return next;
  };
};
