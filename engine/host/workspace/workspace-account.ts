import type { AuthService } from "#engine/backend/session/auth-service.ts";
import type { SyncAccount } from "#engine/backend/sync/sync-session.ts";
import type { ChatTurnTrace } from "#engine/chat/turns/chat-trace.ts";
import { requireValue } from "#engine/shared/async.ts";

/** Whose a workspace is, and in whose name it acts. */
export interface WorkspaceAccount extends SyncAccount {
  /** Whose records it holds, signed in or not; null while they are nobody's. */
  owner(): Promise<string | null>;
  /** The owner, as long as they are signed in on this device; while there is none, whoever is signed in. */
  userId(): Promise<string | null>;
  /** Fails with a message for the user while there is nobody to act for. */
  accessToken(trace?: Pick<ChatTurnTrace, "mark">): Promise<string>;
}

type Auth = Pick<AuthService, "userId" | "accounts" | "accountAccessToken" | "createSyncClient">;

export const createWorkspaceAccount = (auth: Auth, owner: WorkspaceAccount["owner"]): WorkspaceAccount => {
  const userId = async (): Promise<string | null> => {
    const [ownerId, activeId] = await Promise.all([owner(), auth.userId()]);
    if (!ownerId || ownerId === activeId) return activeId;
    const accounts = await auth.accounts();
    return accounts.some((account) => account.userId === ownerId) ? ownerId : null;
  };
  return {
    owner,
    userId,
    createSyncClient: (signal) => auth.createSyncClient(signal, userId),
    accessToken: async (trace) => {
      trace?.mark("provider_owner_start");
      const id = await userId();
      trace?.mark("provider_owner_ready");
      const signedInId = requireValue(id, "使用内置模型前请先登录 Mossferry 账号");
      trace?.mark("provider_token_start");
      const token = await auth.accountAccessToken(signedInId, (mark) => trace?.mark(mark));
      trace?.mark("provider_token_ready");
      return token;
    },
  };
};
