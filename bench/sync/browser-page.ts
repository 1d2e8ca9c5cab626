import { createBackendClient } from "#engine/backend/http/backend-client.ts";
import { fetchWithSignal } from "#engine/backend/http/fetch-guards.ts";
import { SyncEngine } from "#engine/backend/sync/sync-engine.ts";
import { mapWithConcurrency } from "#engine/shared/async.ts";
import { backendAnonKey } from "#engine/shared/build-settings.ts";
import { EventHub } from "#engine/shared/event-hub.ts";
import type { KeyVault } from "#engine/store/keys/key-vault.ts";
import { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import { IndexedDbStateStorage } from "#engine/store/storage/indexeddb-state-storage.ts";

/** A new device in a page of its own, signed in to an account. */
export interface DeviceOptions {
  readonly url: string;
  readonly userId: string;
  readonly token: string;
}

export interface FirstPull {
  readonly ms: number;
  readonly cards: number;
  readonly requests: readonly SentRequest[];
  /** The longest that the page's thread was held at once. */
  readonly longestTaskMs: number;
}

interface SentRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string | null;
}

let opened = 0;
const devices: { readonly engine: SyncEngine; readonly requests: SentRequest[] }[] = [];

const openDevice = async ({ url, userId, token }: DeviceOptions) => {
  opened += 1;
  const requests: SentRequest[] = [];
  const send: typeof fetch = (input, init) => {
    const { method = "GET", headers, body } = init ?? {};
    const text = typeof body === "string" ? body : null;
    requests.push({ url: String(input), method, headers: Object.fromEntries(new Headers(headers)), body: text });
    return fetch(input, init);
  };
  const storage = await IndexedDbStateStorage.open(`device-${opened}`);
  const repo = await WorkspaceRepository.open({ storage }, noKeys);
  const engine = new SyncEngine({
    repo,
    account: {
      userId: async () => userId,
      createSyncClient: (signal) =>
        createBackendClient({
          url,
          apiKey: backendAnonKey,
          accessToken: async () => token,
          fetch: fetchWithSignal(send, signal),
        }),
    },
    events: new EventHub(),
    files: { read: async () => null, write: async () => {}, remove: async () => {} },
    codebases: null,
    onRemoteNotice: () => {},
    platform: { name: "web", writeDiagnostic: null },
  });
  const device = { repo, engine, requests };
  devices.push(device);
  return device;
};

const firstPull = async (options: DeviceOptions): Promise<FirstPull> => {
  const { repo, engine, requests } = await openDevice(options);
  const tasks = watchTasks();
  const started = performance.now();
  const { error } = await engine.syncNow(true);
  const ms = performance.now() - started;
  const longestTaskMs = tasks.stop();
  if (error) throw new Error(error);
  return { ms, longestTaskMs, requests, cards: (await repo.getNodeVersions()).size };
};

/** The same requests and nothing else: those that must wait for one another in turn, the others three at a time. */
const sendBare = async (requests: readonly SentRequest[]): Promise<number> => {
  const ask = async ({ url, ...init }: SentRequest): Promise<void> => {
    await (await fetch(url, init)).arrayBuffer();
  };
  const isChunk = ({ url }: SentRequest): boolean => url.includes("id=in.");
  const isPage = ({ url }: SentRequest): boolean => url.includes("/nodes?") && url.includes("order=");
  const started = performance.now();
  const pages = async (): Promise<void> => {
    for (const request of requests.filter(isPage)) await ask(request);
  };
  const others = requests.filter((request) => !isChunk(request) && !isPage(request));
  await Promise.all([pages(), ...others.map(ask)]);
  await mapWithConcurrency(requests.filter(isChunk), 3, ask);
  return performance.now() - started;
};

/** Lets the timers of all devices run and gives the requests that each sent. */
const countRequests = async (ms: number): Promise<readonly number[]> => {
  const before = devices.map(({ requests }) => requests.length);
  for (const { engine } of devices) engine.startTimers();
  await new Promise((done) => setTimeout(done, ms));
  return devices.map(({ requests }, index) => requests.length - (before[index] ?? 0));
};

/** A message to itself comes back as soon as the thread is free. */
const watchTasks = () => {
  const { port1, port2 } = new MessageChannel();
  let longest = 0;
  let last = performance.now();
  port1.onmessage = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    port2.postMessage(null);
  };
  port2.postMessage(null);
  return {
    stop: (): number => {
      port1.close();
      return longest;
    },
  };
};

const noKeys: KeyVault = {
  read: async () => undefined,
  readLegacy: async () => undefined,
  create: async () => "",
  deleteVersion: async () => undefined,
  deleteLegacy: async () => undefined,
  deleteAll: async () => undefined,
};

const syncPage = { firstPull, sendBare, countRequests };
export type SyncPage = typeof syncPage;
Object.assign(globalThis, { syncPage });
