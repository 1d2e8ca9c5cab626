import type { AuthService } from "#engine/backend/session/auth-service.ts";
import type { SyncEngine } from "#engine/backend/sync/sync-engine.ts";
import type { ModelClient } from "#engine/chat/client/model-turn.ts";
import type { ChatEngine } from "#engine/chat/turns/chat-engine.ts";
import type { AttachmentStore } from "#engine/context/attachments/attachment-store.ts";
import type { CodebaseStore } from "#engine/context/codebase/codebase-store.ts";
import type { ProviderConfig, ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import type { Platform } from "#engine/platform/platform.ts";
import type { RemoteAgentController } from "#engine/remote/controller/remote-agent-controller.ts";
import type { RemoteAgentCloud } from "#engine/remote/relay/remote-agent-cloud.ts";
import type { EventHub } from "#engine/shared/event-hub.ts";
import type { DeletionStager } from "#engine/store/deletion-stager.ts";
import type { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import type { NoticeQueue } from "../notifications/notice-queue.ts";
import type { NotificationService } from "../notifications/notification-service.ts";
import type { OtherAccountNotices } from "../notifications/other-account-notices.ts";
import type { PushController } from "../notifications/push-controller.ts";
import type { BuiltInCatalogs } from "./built-in-catalogs.ts";
import type { WorkspaceAccount } from "./workspace-account.ts";

/** What the workspaces of all accounts have in common. */
export interface SharedServices {
  readonly platform: Platform;
  readonly auth: AuthService;
  readonly accounts: AccountOperations;
  readonly otherAccounts: OtherAccountNotices;
}

/** All that serves one account's workspace; the interface's calls end here. */
export interface WorkspaceServices extends SharedServices {
  readonly account: WorkspaceAccount;
  readonly repo: WorkspaceRepository;
  readonly events: EventHub;
  readonly notifications: NotificationService;
  /** For turns that end elsewhere, and may have been read elsewhere too. */
  readonly noticeQueue: NoticeQueue;
  /** The notices that the backend sends while the app is in the background. */
  readonly push: PushController;
  readonly attachments: AttachmentStore;
  readonly codebases: CodebaseStore;
  readonly models: ModelClient;
  /** Completes a built-in provider with the token of this workspace's account. */
  readonly resolveProvider: (provider: ProviderConfig) => Promise<ResolvedProviderConfig>;
  readonly chat: ChatEngine;
  readonly deletions: DeletionStager;
  readonly sync: SyncEngine;
  /** The way to the agents on the user's computers. It serves whoever is signed in. */
  readonly relay: RemoteAgentCloud;
  readonly agents: RemoteAgentController;
  readonly catalogs: BuiltInCatalogs;
}

/** Changes who is signed in on this device, one change at a time. The message of a failure is meant for the user. */
export interface AccountOperations {
  /** For what must not see a change halfway. Refused when another account came on screen while the job waited. */
  enqueue<Result>(job: () => Promise<Result>): Promise<Result>;
  /** Resolves when the account's workspace is on screen. */
  switchAccount(userId: string): Promise<void>;
  /** Signs out the account on screen. Its workspace stays there. */
  signOut(): Promise<void>;
  /** Signs out another account. */
  forgetAccount(userId: string): Promise<void>;
  /** Opens a notice of any account that is signed in here, and brings that account on screen for it. */
  openAccountNotice(userId: string, notice: ConversationNotice): Promise<void>;
}
