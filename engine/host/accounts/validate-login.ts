import type { AuthService } from "#engine/backend/session/auth-service.ts";
import type { AuthResult } from "#engine/backend/session/browser-login.ts";
import {
  type BindableData,
  clearRejectedSession,
  validateSessionBinding,
} from "#engine/backend/session/session-binding.ts";
import { accountFailures } from "#engine/language/failures/account-failures.ts";
import { prefixedError } from "#engine/shared/errors.ts";
import { failureText } from "#engine/shared/failures.ts";

/** What is tried again later, by the moment and by what could not be reached. */
const retryTexts = {
  start: {
    session: failureText(accountFailures.sessionNotRestoredAtStart),
    sync: failureText(accountFailures.syncNotStarted),
  },
  change: { session: failureText(accountFailures.sessionNotReread), sync: failureText(accountFailures.dataNotBound) },
};

/**
 * Makes the records on screen those of whoever is signed in, who after a change must be somebody. Returns what stands in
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
      return { ok: false, message: failureText(accountFailures.loginWithoutSession) };
    case "retryable-error": {
      const prefix = `${retryTexts[moment][binding.stage]}；${failureText(accountFailures.willRetry)}`;
      return { ok: false, message: prefixedError(binding.error, prefix) };
    }
    case "rejected": {
      const message = prefixedError(binding.error, failureText(accountFailures.accountMismatch));
      const cleared = await clearRejectedSession(binding, () => auth.signOut({ keepBlockedOnFailure: true }));
      if (cleared.status !== "failed") return { ok: false, message };
      return {
        ok: false,
        message: prefixedError(cleared.error, `${message}；${failureText(accountFailures.credentialsNotCleared)}`),
      };
    }
  }
};
