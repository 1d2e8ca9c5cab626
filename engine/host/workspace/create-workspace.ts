/*
 * Builds the engine of one account from the shared services and the account's records, then joins
 * its parts. Services are constructed in order of need and passed to one another directly, while
 * settings, tokens and user ids go in as functions that are called when the value is wanted. Event
 * listeners and a repeating timer follow, and last the lifecycle and the API are made over the
 * same services object.
 */
import { SyncEngine } from "#engine/backend/sync/sync-engine.ts";
import { createModelClient } from "#engine/chat/client/model-client.ts";
import { MemoryManager } from "#engine/chat/memory/memory-manager.ts";
import { ChatEngine } from "#engine/chat/turns/chat-engine.ts";
import type { ChatTurnTrace } from "#engine/chat/turns/trace/chat-trace.ts";
import { AttachmentStore } from "#engine/context/attachments/attachment-store.ts";
import { CodebaseStore } from "#engine/context/codebase/codebase-store.ts";
import { getLanguage, subscribeLanguage } from "#engine/language/language-store.ts";
import type { ProviderConfig, ResolvedProviderConfig } from "#engine/models/provider-config.ts";
import { resolveBuiltInProvider } from "#engine/models/providers/resolve-provider.ts";
import { writeSyncDiagnostic } from "#engine/platform/diagnostics.ts";
import { introducedFetch } from "#engine/platform/web-view-http.ts";
import { RemoteAgentController } from "#engine/remote/controller/remote-agent-controller.ts";
import { UploadPreviewCache } from "#engine/remote/files/upload-preview-cache.ts";
import { RemoteAgentCloud } from "#engine/remote/relay/remote-agent-cloud.ts";
import { timeoutSignal } from "#engine/shared/async.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { EventHub } from "#engine/shared/event-hub.ts";
import { pageStorage } from "#engine/shared/page-storage.ts";
import { DeletionStager } from "#engine/store/deletion-stager.ts";
import { createWorkspaceApi } from "../api/workspace-api.ts";
import { NoticeQueue } from "../notifications/notice-queue.ts";
import { NotificationService } from "../notifications/notification-service.ts";
import { PushController } from "../notifications/push-controller.ts";
import { createPushRegistrations } from "../notifications/push-registrations.ts";
import type { AccountRecords } from "../services/account-records.ts";
import { BuiltInCatalogs } from "../services/built-in-catalogs.ts";
import { createWorkspaceAccount } from "../services/workspace-account.ts";
import type { SharedServices, WorkspaceServices } from "../services/workspace-services.ts";
import { receivePushedNotice } from "./push-intake.ts";
import { announceRemoteTurn, announceTurns } from "./turn-notices.ts";
import type { Workspace } from "./workspace.ts";
import { createLifecycle } from "./workspace-lifecycle.ts";

/** Puts an account's engine together over its records. */
export const createWorkspace = async (shared: SharedServices, records: AccountRecords): Promise<Workspace> => {
  const services = await createServices(shared, records);
  // Joined before the workspace is handed out, so that no answer can end without a listener for
  // it.
  connectServices(services);
  // canOpenNotices goes to the API alone; the rest of the lifecycle becomes part of the workspace.
  const { canOpenNotices, ...lifecycle } = createLifecycle(services);
  return { api: createWorkspaceApi({ ...services, canOpenNotices }), services, owner: records.owner, ...lifecycle };
};

/** Each service comes after those that it needs. */
const createServices = async (shared: SharedServices, { repo, owner }: AccountRecords): Promise<WorkspaceServices> => {
  const { platform, auth, accounts, otherAccounts } = shared;
  const account = createWorkspaceAccount(auth, owner);
  // The only await in this function. If the catalogs cannot be opened, it rejects before the
  // notification service or the timer exists.
  const catalogs = await BuiltInCatalogs.open(repo, () => account.accessToken());
  const events = new EventHub();
  // From here on nothing waits: a tap on a notification must not meet a workspace that nobody has put in its place yet.
  const notifications = new NotificationService({
    driver: platform.localNotifications,
    overlay: platform.overlay,
    settings: () => repo.getSettings(),
    // A notice counts as this account's own only if its node is in the local records.
    acceptsNotice: async (nodeId) => (await repo.getNode(nodeId)) !== undefined,
    account: {
      userId: account.userId,
      // A notice can belong to another account, so it goes to the shared accounts together with
      // its user id.
      open: (userId, notice) => accounts.openAccountNotice(userId, notice),
      notify: (userId, notice, volume) => otherAccounts.receive(userId, notice, volume),
    },
  });
  const attachments = new AttachmentStore();
  // The page's own fetch, which a phone carries past the rules for other origins.
  const codebases = new CodebaseStore({ ...platform.http, fetch: introducedFetch(platform.http) });
  const models = createModelClient(platform.http);
  // Chat and memory both resolve providers through this function, so built-in ones get this
  // account's token. The trace, where there is one, goes along with the token request.
  const resolveProvider = (provider: ProviderConfig, trace?: ChatTurnTrace): Promise<ResolvedProviderConfig> =>
    resolveBuiltInProvider(provider, () => account.accessToken(trace));
  const memory = new MemoryManager({ repo, resolveProvider, generate: models.generatePromptText });
  // The chat, the deletion stager and the sync engine must work on these same two stores; a second
  // instance would not know what the first one holds.
  const context = { attachments, codebases };
  const chat = new ChatEngine({ repo, ...context, memory, events, resolveProvider, models, platform });
  // Comes after the chat, which it needs for the turns.
  const deletions = new DeletionStager({ repository: repo, turns: chat, ...context });
  const sync = new SyncEngine({
    repo,
    account,
    events,
    files: attachments,
    codebases,
    platform,
    // Sync does not wait for the notice to be shown, and a failure to show it ends in
    // attemptAction instead of reaching sync.
    onRemoteNotice: (notice) =>
      void attemptAction("发送远程通知", () => announceRemoteTurn({ repo, notifications }, notice)),
  });
  const noticeQueue = new NoticeQueue({
    verify: async () => {
      // Without a user id the answer is false at once, and sync is not asked.
      const userId = await account.userId();
      return userId !== null && (await sync.verifyNotificationReadState(userId));
    },
    deliver: (notice) => announceRemoteTurn({ repo, notifications }, notice),
  });
  const push = new PushController({
    driver: platform.push,
    registrations: createPushRegistrations({
      client: account.createSyncClient(() => timeoutSignal(pushRequestMs)),
      platform,
    }),
    userId: account.userId,
    settings: () => repo.getSettings(),
    onDelivery: (on) => notifications.setRemoteDelivery(on),
    onReceived: (pushed) =>
      void attemptAction("接收推送通知", () => receivePushedNotice({ account, repo, sync, noticeQueue }, pushed)),
    // A tapped push without a user id opens nothing, since the account it belongs to is unknown.
    onTapped: ({ notice, userId }) =>
      void attemptAction("打开推送通知", () => userId && accounts.openAccountNotice(userId, notice)),
    diagnostic: (entry) => writeSyncDiagnostic(platform, { kind: "request", ...entry }),
  });
  const relay = new RemoteAgentCloud(auth, {
    uploadPreviews: new UploadPreviewCache({
      // Upload previews are kept in the page's storage, not in the account's records.
      get: (key) => pageStorage.getItem(key),
      set: (key, text) => pageStorage.setItem(key, text),
    }),
  });
  const agents = new RemoteAgentController({
    relay,
    userId: () => auth.sessionUserId(),
    getNode: (nodeId) => repo.getNode(nodeId),
    // A node counts as deleted while its deletion is still pending. The records are asked first,
    // and the chat only if they say no.
    isDeleted: async (id) => (await repo.isDeleted(id)) || (await chat.isAwaitingDeletion(id)),
    sync: () => sync.syncNow(true),
    publishCanvas: (canvasId) => sync.publishRemoteStartCanvas(canvasId),
    onDeliveryProgress: (event) => events.emit("remoteDeliveryProgress", event),
  });
  // The shared services are spread first, so that one of this account wins should two names ever
  // meet.
  return {
    ...shared,
    account,
    repo,
    events,
    notifications,
    noticeQueue,
    push,
    attachments,
    codebases,
    models,
    resolveProvider,
    chat,
    deletions,
    sync,
    relay,
    agents,
    catalogs,
  };
};

/**
 * The signal is made anew at each call of the function given to createSyncClient, so the 30
 * seconds start afresh; a single signal would stay expired after its first timeout. The constant
 * may stand below its use because createServices runs only after the module has loaded.
 */
const pushRequestMs = 30_000;
const noticesEveryMs = 60_000;

const connectServices = (services: WorkspaceServices): void => {
  const { events, notifications, noticeQueue, push, attachments, sync } = services;
  // The store was built before the sync engine, which takes it as files, so the way back to sync
  // can only be set now that both exist.
  attachments.setMissingRecovery((attachment) => sync.recoverAttachment(attachment));
  announceTurns(services);
  // A finished answer is to be on the other devices at once.
  events.on("nodeDone", () => void sync.syncNow(true));
  // An answer that ended in an error is passed on as promptly as a finished one.
  events.on("nodeError", () => void sync.syncNow(true));
  setInterval(() => {
    // What could not be verified when it came may be by now.
    void attemptAction("发送远程通知", () => noticeQueue.flush());
    // The refresh starts without waiting for the queue, so a slow delivery does not hold it up.
    void push.refresh();
  }, noticesEveryMs);
  const tellLanguage = (): void => {
    notifications.api.setLanguage(getLanguage());
    push.setLanguage(getLanguage());
  };
  // Told once right away, so that both services have a language before the first change.
  tellLanguage();
  subscribeLanguage(tellLanguage);
};
