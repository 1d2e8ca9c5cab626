import type { SessionStore } from "#engine/platform/secure-store.ts";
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
    if (kept !== logoutProbeValue) throw new Error("Android 安全存储未能写入登出校验数据");
    await store.removeItem(logoutProbeKey);
    if ((await store.getItem(logoutProbeKey)) !== null) throw new Error("Android 安全存储未能清除登出校验数据");
  } catch (error) {
    await store.removeItem(logoutProbeKey).catch(() => undefined);
    throw error;
  }
};
