import { accountFailures } from "#engine/language/failures/account-failures.ts";
import type { SessionStore } from "#engine/platform/secure-store.ts";
import { createError } from "#engine/shared/failures.ts";
import { legacySessionKeys } from "./stored-sessions.ts";

const logoutProbeKey = `${legacySessionKeys[0]}-logout-durability-probe`;
const logoutProbeValue = "mossferry-logout-durability-v1";

/**
 * Proves that the secure storage really keeps and really forgets. On some phones it only says so, and a user who signed
 * out would be signed in again at the next start.
 */
export const probeLogoutDurability = async (store: SessionStore): Promise<void> => {
  try {
    await store.setItem(logoutProbeKey, logoutProbeValue);
    const kept = await store.getItem(logoutProbeKey);
    if (kept !== logoutProbeValue) throw createError(accountFailures.logoutProbeNotWritten);
    await store.removeItem(logoutProbeKey);
    if ((await store.getItem(logoutProbeKey)) !== null) throw createError(accountFailures.logoutProbeNotRemoved);
  } catch (error) {
    await store.removeItem(logoutProbeKey).catch(() => undefined);
    throw error;
  }
};
