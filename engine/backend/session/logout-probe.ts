import type { SessionStore } from "#engine/platform/secure-store.ts";
import { legacySessionKeys } from "./stored-sessions.ts";

const probeKey = `${legacySessionKeys[0]}-logout-durability-probe`;
const probeValue = "mossferry-logout-durability-v1";

/**
 * Proves that the secure storage really keeps and really forgets. On some phones it only says so, and a user who signed
 * out would be signed in again at the next start.
 */
export const probeLogoutDurability = async (store: SessionStore): Promise<void> => {
  try {
    await store.setItem(probeKey, probeValue);
    if ((await store.getItem(probeKey)) !== probeValue) throw new Error("Android 安全存储未能写入登出校验数据");
    await store.removeItem(probeKey);
    if ((await store.getItem(probeKey)) !== null) throw new Error("Android 安全存储未能清除登出校验数据");
  } catch (error) {
    await store.removeItem(probeKey).catch(() => undefined);
    throw error;
  }
};
