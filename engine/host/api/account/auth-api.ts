import { fetchUsageBudget, type UsageBudget } from "#engine/backend/access/usage-budget.ts";
import type { AuthStatus } from "#engine/backend/session/auth-service.ts";
import type { AuthResult, BrowserLoginRequest } from "#engine/backend/session/browser-login.ts";
import type { AccountSummary } from "#engine/backend/session/session-manager.ts";
import { accountFailures } from "#engine/language/failures/account-failures.ts";
import { backendBaseUrl } from "#engine/shared/build-settings.ts";
import { prefixedError } from "#engine/shared/errors.ts";
import { failureText } from "#engine/shared/failures.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import type { WorkspaceServices } from "../../services/workspace-services.ts";

export type AuthApi = ReturnType<typeof createAuthApi>;

export const createAuthApi = ({
  auth,
  accounts,
  platform,
}: Pick<WorkspaceServices, "auth" | "accounts" | "platform">) => ({
  /** Leads the user to the sign-in page in the browser. How it ends there, `events.onAuthResult` tells. */
  startBrowserLogin: async (
    confirmLocalDataOwnership?: boolean,
    language?: Language,
    mode?: BrowserLoginRequest["mode"],
  ): Promise<AuthResult> => {
    const result = await auth.beginBrowserLogin({ confirmLocalDataOwnership, language, mode });
    if (!result.ok || !result.url) return result;
    await platform.openExternalUrl(result.url);
    return { ok: true, message: result.message };
  },

  /** What there is to tell of the last sign-in or of the session, once. */
  consumeResult: async (): Promise<AuthResult | null> => {
    try {
      return await accounts.enqueue(async () => auth.consumeAuthResult());
    } catch (error) {
      return { ok: false, message: prefixedError(error, failureText(accountFailures.loginResultUnreadable)) };
    }
  },

  /** Fails with a code of `service-errors.ts` when this version of the app is no longer served. */
  status: (): Promise<AuthStatus> => accounts.enqueue(() => auth.status()),

  /** All that are signed in on this device, the one on screen included. */
  accounts: (): Promise<readonly AccountSummary[]> => accounts.enqueue(() => auth.accounts()),

  /** What the account may still spend on the built-in models. */
  budget: (): Promise<UsageBudget> => fetchUsageBudget(backendBaseUrl, auth),

  /** Resolves when the account's workspace is on screen. */
  switchAccount: (userId: string): Promise<void> => accounts.switchAccount(userId),

  /** Signs out the account on screen. */
  signOut: (): Promise<void> => accounts.signOut(),

  /** Signs out another account. Its data stays on this device. */
  forgetAccount: (userId: string): Promise<void> => accounts.forgetAccount(userId),
});
