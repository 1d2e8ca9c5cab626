import type { AuthService } from "#engine/backend/session/auth-service.ts";
import type { SyncAccount } from "#engine/backend/sync/sync-session.ts";
import type { ChatTurnTrace } from "#engine/chat/turns/trace/chat-trace.ts";
import { accountFailures } from "#engine/language/failures/account-failures.ts";
import { requireValue } from "#engine/shared/async.ts";
import { failureText } from "#engine/shared/failures.ts";
import type { AccountRecords } from "./account-records.ts";

/** In whose name a workspace acts. */
export interface WorkspaceAccount extends SyncAccount {
  /** The owner of its records, as long as they are signed in on this device; while there is none, whoever is signed in. */
  userId(): Promise<string | null>;
  /** Fails with a message for the user while there is nobody to act for. */
  accessToken(trace?: Pick<ChatTurnTrace, "mark">): Promise<string>;
}

type Auth = Pick<AuthService, "userId" | "accounts" | "accountAccessToken" | "createSyncClient">;

export const createWorkspaceAccount = (auth: Auth, owner: AccountRecords["owner"]): WorkspaceAccount => {
  const workspaceUserId = async (): Promise<string | null> => {
    const [ownerId, activeId] = await Promise.all([owner(), auth.userId()]);
    if (!ownerId || ownerId === activeId) return activeId;
    const accounts = await auth.accounts();
    return accounts.some((account) => account.userId === ownerId) ? ownerId : null;
  };
  return {
    userId: workspaceUserId,
    createSyncClient: (signal) => auth.createSyncClient(signal, workspaceUserId),
    accessToken: async (trace) => {
      trace?.mark("provider_owner_start");
      const id = await workspaceUserId();
      trace?.mark("provider_owner_ready");
      const signedInId = requireValue(id, failureText(accountFailures.signInForBuiltInModels));
      trace?.mark("provider_token_start");
      const token = await auth.accountAccessToken(signedInId, (mark) => trace?.mark(mark));
      trace?.mark("provider_token_ready");
      return token;
    },
  };
};
