import { AuthService } from "#engine/backend/session/auth-service.ts";
import { prepareSessionBinding } from "#engine/backend/session/session-binding.ts";
import type { Platform } from "#engine/platform/platform.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { onWindowEvent } from "#engine/shared/window-events.ts";
import type { WorkspaceApi } from "../api/workspace-api.ts";
import { OtherAccountNotices } from "../notifications/other-account-notices.ts";
import { openAccountRecords } from "../services/account-records.ts";
import type { SharedServices } from "../services/workspace-services.ts";
import type { WorkspaceHooks } from "../shell/native-shell.ts";
import { createWorkspace } from "../workspace/create-workspace.ts";
import type { Workspace } from "../workspace/workspace.ts";
import { createAccountGuardedApi } from "./account-guarded-api.ts";
import { QueuedAccountOperations } from "./account-operations.ts";
import { AccountWorkspaces } from "./account-workspaces.ts";

declare global {
  /** The interface's way into the engine. */
  var api: WorkspaceApi;
}

export interface WorkspaceManager extends WorkspaceHooks {
  /** From now on, all other accounts that are signed in sync and raise notices, too. */
  startOtherAccounts(): void;
}

const refreshEveryMs = 30_000;

/** Opens the workspace of whoever is signed in, and installs `api`. */
export const createWorkspaceManager = async (platform: Platform): Promise<WorkspaceManager> => {
  const auth = await AuthService.create(platform);
  const workspaces = new AccountWorkspaces(auth, (userId) => openInBackground(shared, userId));
  const accounts = new QueuedAccountOperations(auth, workspaces);
  const otherAccounts = new OtherAccountNotices({
    accounts: () => auth.accounts(),
    settings: async (userId) => (await workspaces.workspaceFor(userId)).services.repo.getSettings(),
    open: (userId, notice) => accounts.openAccountNotice(userId, notice),
  });
  const shared: SharedServices = { platform, auth, accounts, otherAccounts };

  await accounts.start(async () => createWorkspace(shared, await openAccountRecords(platform, await auth.userId())));
  // Once, and not for each account: all share the codebases, and one may be waiting for its first message by then.
  void attemptAction("初始化移动端 Codebase 缓存", () => workspaces.shown.services.codebases.initialize());
  const api = createAccountGuardedApi(
    () => workspaces.shown.api,
    () => accounts.revision,
  );
  Object.defineProperty(globalThis, "api", { value: api, enumerable: true, configurable: true });

  return {
    handleAppUrl: (url) => accounts.handleAppUrl(url),
    setAppActive: (active) => {
      workspaces.setAppActive(active);
      void attemptAction("切换账号前后台状态", () => accounts.setAppActive(active));
    },
    startOtherAccounts: () => {
      const refresh = (): void => void attemptAction("后台账号同步", () => workspaces.refreshBackgroundAccounts());
      refresh();
      onWindowEvent("mossferry:accounts-changed", refresh);
      onWindowEvent("mossferry:workspace-ready", refresh);
      onWindowEvent("mossferry:app-active", refresh);
      setInterval(refresh, refreshEveryMs);
    },
  };
};

/** Fails when the records refuse the account. Whatever else keeps them from being bound to it, sync tries again. */
const openInBackground = async (shared: SharedServices, userId: string): Promise<Workspace> => {
  const records = await openAccountRecords(shared.platform, userId);
  const binding = await prepareSessionBinding({ sessionUserId: async () => userId }, records.repo);
  if (binding.status === "rejected") throw binding.error;
  const workspace = await createWorkspace(shared, records);
  workspace.background();
  return workspace;
};
