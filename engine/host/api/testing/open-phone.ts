import "fake-indexeddb/auto";
import { vi } from "vitest";
import { AuthService } from "#engine/backend/session/auth-service.ts";
import { activeSessionKey } from "#engine/backend/session/stored-sessions.ts";
import { createBrowserPlatform } from "#engine/platform/browser-platform.ts";
import type { LocalNotificationDriver } from "#engine/platform/notification-drivers.ts";
import type { WorkspaceState } from "#engine/store/records/workspace-state.ts";
import { openRepository } from "#engine/store/testing/open-repository.ts";
import { OtherAccountNotices } from "../../notifications/other-account-notices.ts";
import type { AccountOperations } from "../../services/workspace-services.ts";
import type { Person, World } from "../../testing/open-world.ts";
import { createWorkspace } from "../../workspace/create-workspace.ts";
import type { Workspace } from "../../workspace/workspace.ts";

export interface Phone extends Workspace {
  /** How often the user was asked whether the app may notify. */
  readonly permissionRequests: () => number;
  /** The pages that the app opened in the system browser. */
  readonly openedPages: readonly string[];
  /** What it wrote for whoever looks into its faults. */
  readonly diagnostics: readonly string[];
  /** What its secure storage holds of the sign-in. */
  readonly session: string;
}

/** A phone on which the person is signed in, with a new workspace or one that holds what is given. */
export const openPhone = async (
  { backend }: World,
  person: Person,
  stored: Partial<WorkspaceState> = {},
): Promise<Phone> => {
  // Each phone has files of its own.
  vi.stubGlobal("indexedDB", new IDBFactory());
  const openedPages: string[] = [];
  const diagnostics: string[] = [];
  let permissionRequests = 0;
  const localNotifications: LocalNotificationDriver = {
    permission: async () => "prompt",
    requestPermission: async () => {
      permissionRequests += 1;
      return "denied";
    },
    createChannel: null,
    schedule: async () => undefined,
    deliveredIds: async () => [],
    onAction: async () => () => undefined,
  };
  const platform = {
    ...createBrowserPlatform(),
    native: true,
    localNotifications,
    writeDiagnostic: (text: string) => void diagnostics.push(text),
    openExternalUrl: async (url: string) => openedPages.push(url) > 0,
  };
  const session = JSON.stringify(await backend.auth.openSession(person));
  await platform.secureStore.setItem(activeSessionKey, session);
  const auth = await AuthService.create(platform);
  const otherAccounts = new OtherAccountNotices({
    accounts: () => auth.accounts(),
    settings: () => repository.getSettings(),
    open: async () => undefined,
  });
  const { repository } = await openRepository({ boundUserId: person.id, ...stored });
  const shared = { platform, auth, accounts: oneAccount, otherAccounts };
  const workspace = await createWorkspace(shared, { repo: repository, owner: () => repository.boundAccountId() });
  return { ...workspace, permissionRequests: () => permissionRequests, openedPages, diagnostics, session };
};

const refuse = async (): Promise<never> => {
  throw new Error("This phone has one account");
};
const oneAccount: AccountOperations = {
  enqueue: (job) => job(),
  switchAccount: refuse,
  signOut: refuse,
  forgetAccount: refuse,
  openAccountNotice: refuse,
};
