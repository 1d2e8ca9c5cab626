import type { WorkspaceServices } from "../services/workspace-services.ts";
import { type AuthApi, createAuthApi } from "./account/auth-api.ts";
import { createSyncApi, type SyncApi } from "./account/sync-api.ts";
import { type ClaudeCodeApi, createClaudeCodeApi } from "./agents/claude-code-api.ts";
import { type CodexApi, createCodexApi } from "./agents/codex-api.ts";
import { createRemoteAgentApi, type RemoteAgentApi, type RemoteAgentServices } from "./agents/remote-agent-api.ts";
import { createUserInputApi, type UserInputApi } from "./agents/user-input-api.ts";
import { type AttachmentApi, createAttachmentApi } from "./data/attachment-api.ts";
import { type CanvasApi, createCanvasApi } from "./data/canvas-api.ts";
import { type CodebaseApi, createCodebaseApi } from "./data/codebase-api.ts";
import { createMemoryApi, type MemoryApi } from "./data/memory-api.ts";
import { createNodeApi, type NodeApi } from "./data/node-api.ts";
import { createProviderApi, type ProviderApi } from "./data/provider-api.ts";
import { createSettingsApi, type SettingsApi } from "./data/settings-api.ts";
import { createDictationApi, type DictationApi } from "./dictation-api.ts";
import { createEventsApi, type EventsApi } from "./events-api.ts";
import { createNotificationsApi, type NotificationsApi } from "./notifications-api.ts";
import { createUpdateApi, type UpdateApi } from "./update-api.ts";

/**
 * The interface's only way into the engine: everything it can ask for, and subscribe to, in the workspace on screen.
 *
 * What takes time returns a promise, and a failure's message is meant for the user. Records are read-only; a change
 * comes as a new one.
 */
export interface WorkspaceApi {
  readonly canvas: CanvasApi;
  /** The cards. */
  readonly node: NodeApi;
  readonly memory: MemoryApi;
  /** The files that go with messages. */
  readonly attachment: AttachmentApi;
  /** The repositories that models read on a canvas. */
  readonly codebase: CodebaseApi;
  /** Where models come from. */
  readonly provider: ProviderApi;
  readonly settings: SettingsApi;
  /** Speech to text. */
  readonly dictation: DictationApi;
  readonly sync: SyncApi;
  /** The accounts signed in on this device. */
  readonly auth: AuthApi;
  readonly notifications: NotificationsApi;
  readonly events: EventsApi;
  readonly remoteAgent: RemoteAgentApi;
  readonly codex: CodexApi;
  readonly claudeCode: ClaudeCodeApi;
  readonly userInput: UserInputApi;
  readonly update: UpdateApi;
}

export const createWorkspaceApi = (services: WorkspaceServices & RemoteAgentServices): WorkspaceApi => ({
  canvas: createCanvasApi(services),
  node: createNodeApi(services),
  memory: createMemoryApi(services),
  attachment: createAttachmentApi(services),
  codebase: createCodebaseApi(services),
  provider: createProviderApi(services),
  settings: createSettingsApi(services),
  dictation: createDictationApi(services),
  sync: createSyncApi(services),
  auth: createAuthApi(services),
  notifications: createNotificationsApi(services),
  events: createEventsApi(services),
  remoteAgent: createRemoteAgentApi(services),
  codex: createCodexApi(services),
  claudeCode: createClaudeCodeApi(services),
  userInput: createUserInputApi(services),
  update: createUpdateApi(services),
});
