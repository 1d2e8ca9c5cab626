import { onTestFinished } from "vitest";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { backendAnonKey, backendBaseUrl } from "#engine/shared/build-settings.ts";
import { EventHub } from "#engine/shared/event-hub.ts";
import type { WorkspaceState } from "#engine/store/records/workspace-state.ts";
import { openRepository, type TestWorkspace } from "#engine/store/testing/open-repository.ts";
import { createBackendClient } from "../../http/backend-client.ts";
import { fetchWithSignal } from "../../http/fetch-guards.ts";
import { SyncEngine, type SyncEngineOptions } from "../sync-engine.ts";
import type { Cloud } from "./cloud-account.ts";
import { MemoryFiles } from "./memory-files.ts";

/** A device with an account's workspace and the engine that keeps it in step, until the test ends. */
export interface SyncDevice {
  readonly workspace: TestWorkspace;
  readonly engine: SyncEngine;
  readonly events: EventHub;
  readonly files: MemoryFiles;
  /** Those that were shown. */
  readonly notices: ConversationNotice[];
  /** Canvases whose imported code was let go. */
  readonly detached: string[];
  /** Whom the workspace acts for; null after signing out. */
  userId: string | null;
}

export interface SyncDeviceOptions extends Pick<SyncEngineOptions, "wait" | "cardsPerRequest"> {
  readonly stored?: Partial<WorkspaceState>;
  readonly workspace?: TestWorkspace;
  readonly files?: MemoryFiles;
}

export const openSyncDevice = async (
  { backend, network }: Cloud,
  userId: string,
  { stored, workspace, files = new MemoryFiles(), ...options }: SyncDeviceOptions = {},
): Promise<SyncDevice> => {
  const accounts = await backend.auth.accounts.list();
  const tokens = new Map<string, string>();
  const tokenOf = async (id: string): Promise<string> => {
    const account = accounts.find((one) => one.id === id);
    if (!account) throw new Error("Unknown account");
    const token = tokens.get(id) ?? (await backend.auth.openSession(account)).access_token;
    tokens.set(id, token);
    return token;
  };
  await tokenOf(userId);
  const opened = workspace ?? (await openRepository(stored));
  const events = new EventHub();
  const notices: ConversationNotice[] = [];
  const detached: string[] = [];
  const device: Omit<SyncDevice, "engine"> = { workspace: opened, events, files, notices, detached, userId };
  const engine = new SyncEngine({
    wait: async (_, signal) => signal?.throwIfAborted(),
    ...options,
    repo: opened.repository,
    account: {
      userId: async () => device.userId,
      createSyncClient: (signal) =>
        createBackendClient({
          url: backendBaseUrl,
          apiKey: backendAnonKey,
          accessToken: async () => device.userId && tokenOf(device.userId),
          fetch: fetchWithSignal(network.fetch, signal),
        }),
    },
    events,
    files,
    codebases: { detachCanvas: async (canvasId) => void detached.push(canvasId) },
    onRemoteNotice: (notice) => notices.push(notice),
    platform: { name: "android", writeDiagnostic: null },
  });
  onTestFinished(() => engine.pause());
  return Object.assign(device, { engine });
};
