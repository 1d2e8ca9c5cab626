import type { AuthService } from "#engine/backend/session/auth-service.ts";
import type { AuthResult } from "#engine/backend/session/browser-login.ts";
import {
  type BindableData,
  clearRejectedSession,
  validateSessionBinding,
} from "#engine/backend/session/session-binding.ts";
import { prefixedError } from "#engine/shared/errors.ts";

/** What is tried again later, by the moment and by what could not be reached. */
const retryTexts = {
  start: { session: "账号会话暂时无法恢复，已保留本机登录凭据", sync: "账号已恢复，但同步暂时无法启动" },
  change: { session: "登录会话暂时无法复读，凭据已保留", sync: "本机数据账号绑定暂时无法完成，登录凭据已保留" },
};

/**
 * Makes the records on screen those of whoever is signed in, who after a change must be somebody. Answers what stands in
 * the way, or null. An account that these records refuse is signed out.
 */
export const validateLogin = async (
  auth: Pick<AuthService, "sessionUserId" | "signOut">,
  records: BindableData,
  moment: "start" | "change",
): Promise<AuthResult | null> => {
  const binding = await validateSessionBinding(auth, records, moment === "start" ? "ifPresent" : "required");
  switch (binding.status) {
    case "valid":
      return null;
    case "missing":
      return { ok: false, message: "登录未建立有效会话，请重试" };
    case "retryable-error": {
      const prefix = `${retryTexts[moment][binding.stage]}；稍后将自动重试`;
      return { ok: false, message: prefixedError(binding.error, prefix) };
    }
    case "rejected": {
      const message = prefixedError(binding.error, "当前登录账号与本机数据不匹配，已取消登录");
      const cleared = await clearRejectedSession(binding, () => auth.signOut({ keepBlockedOnFailure: true }));
      if (cleared.status !== "failed") return { ok: false, message };
      return { ok: false, message: prefixedError(cleared.error, `${message}；但登录凭据清理失败`) };
    }
  }
};
