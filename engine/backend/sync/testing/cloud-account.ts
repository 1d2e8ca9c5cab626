import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import { createNetwork, type InProcessNetwork } from "#emulators/network/in-process-network.ts";
import { backendAnonKey, backendBaseUrl } from "#engine/shared/build-settings.ts";
import type { WorkspaceState } from "#engine/store/records/workspace-state.ts";
import { openRepository, type TestWorkspace } from "#engine/store/testing/open-repository.ts";
import { type BackendClient, createBackendClient, type Row } from "../../http/backend-client.ts";
import type { ConnectedSession } from "../sync-connection.ts";

export interface Cloud {
  readonly backend: EmulatedBackend;
  readonly network: InProcessNetwork;
}

export const openCloud = async (): Promise<Cloud> => {
  const backend = await createBackend();
  return { backend, network: createNetwork([backend]) };
};

/** Each test has an account of its own, so that they can share the backend. */
export interface CloudAccount {
  readonly userId: string;
  readonly client: BackendClient;
  /** What another device of the account writes. */
  insert(table: string, ...rows: readonly object[]): Promise<void>;
  read(table: string): Promise<readonly Row[]>;
  /** A device with a workspace that is new or holds what is given, and the session of a sync that has begun. */
  openDevice(stored?: Partial<WorkspaceState>): Promise<Device>;
}

export interface Device extends TestWorkspace {
  readonly session: ConnectedSession;
  /** From now on the workspace serves another account, or sync is paused. */
  leave(): void;
}

export const openAccount = async ({ backend, network }: Cloud): Promise<CloudAccount> => {
  const account = await backend.auth.accounts.create();
  const { access_token } = await backend.auth.openSession(account);
  const clientOver = (send: typeof fetch): BackendClient =>
    createBackendClient({
      url: backendBaseUrl,
      apiKey: backendAnonKey,
      accessToken: async () => access_token,
      fetch: send,
    });
  const client = clientOver(network.fetch);
  // Past the network, so that the other devices meet no fault and leave no trace.
  const elsewhere = clientOver(async (input, init) => backend.handle(new Request(input, init)));
  return {
    userId: account.id,
    client,
    insert: async (table, ...rows) => {
      const { error } = await elsewhere.from(table).insert(rows);
      if (error) throw new Error(error.message);
    },
    read: async (table) => (await elsewhere.from(table).select("*")).data ?? [],
    openDevice: async (stored) => {
      const workspace = await openRepository({ boundUserId: account.id, syncInitialized: true, ...stored });
      let isCurrent = true;
      return {
        ...workspace,
        session: {
          client,
          repo: workspace.repository,
          userId: account.id,
          signal: new AbortController().signal,
          wait: async () => undefined,
          cardsPerRequest: 100,
          arrivedCards: new Map(),
          isCurrent: async () => isCurrent,
        },
        leave: () => {
          isCurrent = false;
        },
      };
    },
  };
};
