/*
 * Puts four measurements on the page's global object, to be called from outside. firstSync runs a
 * real sync engine on a fresh database, records what it sends and adds the device to a shared
 * list. sendBare repeats such a recording without engine or database, and countRequests runs the
 * timers of the listed devices, so both need a firstSync before them. mergeAtOnce works alone: it
 * pulls with a client of its own and leaves the list as it is.
 */
import { type BackendClient, createBackendClient } from "#engine/backend/http/backend-client.ts";
import { fetchWithSignal } from "#engine/backend/http/fetch-guards.ts";
import { SyncEngine } from "#engine/backend/sync/sync-engine.ts";
import { pullFullSnapshot } from "#engine/backend/sync/transfer/pull.ts";
import { mapWithConcurrency } from "#engine/shared/async.ts";
import { backendAnonKey } from "#engine/shared/build-settings.ts";
import { EventHub } from "#engine/shared/event-hub.ts";
import { mergeCloudSnapshot } from "#engine/store/cloud/cloud-merge.ts";
import { withKeyChanges } from "#engine/store/keys/key-changes.ts";
import type { KeyVault } from "#engine/store/keys/key-vault.ts";
import { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import { IndexedDbStateStorage } from "#engine/store/storage/indexeddb-state-storage.ts";

/** An account, as a device knows it that has just signed in. */
export interface AccountAccess {
  readonly url: string;
  readonly userId: string;
  readonly token: string;
}

export interface FirstSync {
  readonly ms: number;
  readonly cards: number;
  readonly requests: readonly SentRequest[];
  /** The longest that the page's thread was held while the pull was merged. */
  readonly longestMergeTaskMs: number;
}

interface SentRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string | null;
}

interface Device {
  readonly engine: SyncEngine;
  readonly requests: SentRequest[];
}

/**
 * Grows with each firstSync and is not emptied, so countRequests covers all devices so far, in the
 * order of their syncs.
 */
const devices: Device[] = [];

/** A new device takes in the whole account. */
const firstSync = async (access: AccountAccess): Promise<FirstSync> => {
  const requests: SentRequest[] = [];
  const { repo } = await openWorkspace();
  let tasks: TaskWatch | null = null;
  let longestMergeTaskMs = 0;
  const engine = new SyncEngine({
    repo,
    account: {
      userId: async () => access.userId,
      createSyncClient: (signal) => openClient(access, fetchWithSignal(recordingFetch(requests), signal)),
    },
    events: new EventHub(),
    files: { read: async () => null, write: async () => {}, remove: async () => {} },
    codebases: null,
    onRemoteNotice: () => {},
    platform: {
      name: "web",
      // The engine reports its stages as JSON text. The watch runs from the start of merging until
      // the push begins, so pulling and pushing stay out of the figure; without a merge it remains
      // 0.
      writeDiagnostic: (entry) => {
        const { stage } = JSON.parse(entry);
        if (stage === "merge-local") tasks = watchTasks();
        if (stage === "push-records") longestMergeTaskMs = tasks?.stop() ?? 0;
      },
    },
  });
  devices.push({ engine, requests });
  const started = performance.now();
  const { error } = await engine.syncNow(true);
  const ms = performance.now() - started;
  if (error) throw new Error(error);
  // The list is copied because the device's own goes on growing once its timers run.
  return { ms, longestMergeTaskMs, requests: [...requests], cards: (await repo.getNodeVersions()).size };
};

/** The same requests and nothing else: pages one after the other, as each names the next, and cards three at a time. */
const sendBare = async (requests: readonly SentRequest[]): Promise<number> => {
  const send = async ({ url, ...init }: SentRequest): Promise<void> => {
    // Reads the body to its end, or the time would leave out most of the transfer of a long
    // answer.
    await (await fetch(url, init)).arrayBuffer();
  };
  // The recorded addresses alone tell the kinds apart: reads of cards by id, pages of versions,
  // and the rest.
  const cards = requests.filter(({ url }) => url.includes("id=in."));
  const pages = requests.filter(({ url }) => url.includes("select=id%2Cupdated_at%2Cstatus"));
  const others = requests.filter((request) => !cards.includes(request) && !pages.includes(request));
  const started = performance.now();
  // The other requests all go at once beside the chain of pages. Cards wait for both, since their
  // ids are known only from the pages.
  await Promise.all([mapWithConcurrency(pages, 1, send), mapWithConcurrency(others, others.length, send)]);
  await mapWithConcurrency(cards, 3, send);
  return performance.now() - started;
};

/** The longest task when the same pull is merged and saved as one change. */
const mergeAtOnce = async (access: AccountAccess): Promise<number> => {
  const { repo, storage } = await openWorkspace();
  const client = openClient(access, fetch);
  await repo.prepareSyncForUser(access.userId);
  const session = { client, repo, userId: access.userId, isCurrent: async () => true };
  const snapshot = await pullFullSnapshot(session, new Set(), null);
  // Read after the preparation and the pull, since merging and saving must both start from the
  // state that is now in the repository.
  const before = await repo.read((state) => state);
  // Starts only here, so that the pull does not count.
  const tasks = watchTasks();
  const { state } = await withKeyChanges(noKeys, (keys) => mergeCloudSnapshot(before, keys, access.userId, snapshot));
  await storage.save(before, state);
  return tasks.stop();
};

/** Lets the devices' own timers run and counts what each sends. */
const countRequests = async (ms: number): Promise<readonly number[]> => {
  const before = devices.map(({ requests }) => requests.length);
  for (const { engine } of devices) engine.startTimers();
  await new Promise((done) => setTimeout(done, ms));
  for (const { engine } of devices) engine.stopTimers();
  // Requests are recorded as they are sent, so one still unanswered counts too. A device with 12
  // before and 15 now gives 3.
  return devices.map(({ requests }, index) => requests.length - (before[index] ?? 0));
};

const openWorkspace = async () => {
  // A random name gives each workspace an empty database, whatever earlier runs have left in the
  // browser.
  const storage = await IndexedDbStateStorage.open(crypto.randomUUID());
  return { storage, repo: await WorkspaceRepository.open({ storage }, noKeys) };
};

const openClient = ({ url, token }: AccountAccess, send: typeof fetch): BackendClient =>
  createBackendClient({ url, apiKey: backendAnonKey, accessToken: async () => token, fetch: send });

const recordingFetch =
  (requests: SentRequest[]): typeof fetch =>
  (input, init) => {
    const { method = "GET", headers, body } = init ?? {};
    const sentHeaders = Object.fromEntries(new Headers(headers));
    // Noted before sending, so a request that fails is also on the list. Headers become a plain
    // object, which can be handed out of the page and back; a body that is not text is kept as
    // null.
    requests.push({ url: String(input), method, headers: sentHeaders, body: typeof body === "string" ? body : null });
    return fetch(input, init);
  };

interface TaskWatch {
  /** Gives the longest that the thread was held at once. */
  stop(): number;
}

/** A message to itself comes back as soon as the thread is free. */
const watchTasks = (): TaskWatch => {
  const { port1, port2 } = new MessageChannel();
  let longest = 0;
  let last = performance.now();
  // While a task holds the thread, the message has to wait, so the gap between two arrivals shows
  // how long it was held. Arrivals at 100 and 180 ms make a gap of 80.
  port1.onmessage = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    port2.postMessage(null);
  };
  // The first message sets off the loop; each arrival then sends the next, until stop closes the
  // receiving port.
  port2.postMessage(null);
  return {
    stop: () => {
      port1.close();
      return longest;
    },
  };
};

/**
 * Holds no keys and stores none, so the measured merges include no work of a real vault.
 */
const noKeys: KeyVault = {
  read: async () => undefined,
  readLegacy: async () => undefined,
  create: async () => "",
  deleteVersion: async () => undefined,
  deleteLegacy: async () => undefined,
  deleteAll: async () => undefined,
};

const syncPage = { firstSync, sendBare, mergeAtOnce, countRequests };
export type SyncPage = typeof syncPage;
Object.assign(globalThis, { syncPage });
