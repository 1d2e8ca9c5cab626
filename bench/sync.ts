import type { ReceivedRequest } from "#emulators/network/faults.ts";
import type { SyncTrace } from "#engine/backend/sync/sync-trace.ts";
import { mapWithConcurrency, wait } from "#engine/shared/async.ts";
import { openWorld, type Phone } from "../tests/whole-app.ts";
import { type FilledAccount, fillAccount } from "./sync/filled-account.ts";
import { type PageTask, recordTasks } from "./sync/page-tasks.ts";

/**
 * The built app on the emulated phone, with 50 ms for each request to the backend: the first pull of a large account beside
 * its bare requests; what that account costs while nothing happens; and how long the page's thread is held by a first pull,
 * also on a processor slowed four times. Each card has an answer of 8,000 characters.
 */
const latencyMs = 50;
const largeAccount = 10_000;
const mergedCards = 5_000;
const longTaskMs = 50;

const measureFirstPull = async (phone: Phone, account: FilledAccount): Promise<void> => {
  const requests = await requestsOf(() => signIn(phone, account, largeAccount));
  const traces = await firstSyncOf(phone);
  const timeUntil = (stage: string): number => traces.find((trace) => trace.stage === stage)?.elapsedMs ?? Number.NaN;
  const ms = traces.at(-1)?.elapsedMs ?? Number.NaN;
  const reads = requests.filter(({ method, url }) => method === "GET" && url.includes("/rest/v1/"));
  const cards = reads.filter(({ url }) => url.includes("id=in."));
  const versions = reads.filter(({ url }) => url.includes("select=id%2Cupdated_at%2Cstatus"));
  const others = reads.filter((request) => !cards.includes(request) && !versions.includes(request));
  // Timers may have begun another sync since, which only asks for these.
  const revisions = requests.filter(({ url }) => url.endsWith("/sync_revisions")).slice(0, 1);

  const startedAt = performance.now();
  await sendBare(revisions, 1);
  await Promise.all([sendBare(others, others.length), sendBare(versions, 1).then(() => sendBare(cards, 3))]);
  const bareMs = performance.now() - startedAt;
  console.log(
    `first pull of ${largeAccount} cards: ${revisions.length + reads.length} requests (${versions.length} pages of ` +
      `versions, ${cards.length} of cards) and ${(ms / 1_000).toFixed(1)} s, ${(ms / bareMs).toFixed(2)} times the bare ` +
      `requests; ${(timeUntil("merge-local") / bareMs).toFixed(2)} until all has come, the rest is merging and saving`,
  );
};

const measureQuiet = async (phone: Phone, account: FilledAccount): Promise<void> => {
  const { page } = phone;
  await page.clock.install();
  await phone.restart();
  await page.evaluate(() => api.sync.now());
  /** On the page's clock. Each second waits for its sync, or the requests would run out of time. */
  const pass = async (minutes: number): Promise<void> => {
    const until = (await page.evaluate(() => Date.now())) + minutes * 60_000;
    while ((await page.evaluate(() => Date.now())) < until) {
      await page.clock.runFor(1_000);
      do await wait(latencyMs * 2);
      while ((await page.evaluate(() => api.sync.status())).syncing);
    }
  };
  console.log(`four quiet minutes: ${countByPath(await requestsOf(() => pass(4)))}`);
  console.log(`the next two, in which all is compared once: ${countByPath(await requestsOf(() => pass(2)))}`);
  await account.loseFile();
  await page.evaluate(() => api.sync.now());
  console.log(`a minute while a file is missing: ${countByPath(await requestsOf(() => pass(1)))}`);
};

const measureTasks = async (account: FilledAccount, slowdown: number): Promise<void> => {
  const phone = await world.openPhone();
  const debug = await phone.page.context().newCDPSession(phone.page);
  await debug.send("Emulation.setCPUThrottlingRate", { rate: slowdown });
  const tasks = await recordTasks(phone.page, () => signIn(phone, account, mergedCards));
  await phone.page.close();
  console.log(`first pull of ${mergedCards} cards, processor slowed ${slowdown} times:`);
  for (const [stage, own] of Map.groupBy(tasks, (task) => task.stage)) {
    const work = heaviestWork[stage];
    if (work || own.some(({ ms }) => ms > longTaskMs)) console.log(`  ${work ?? stage}: ${describeTasks(own)}`);
  }
};

/** What the longest tasks of a stage do, as a profile shows it. */
const heaviestWork: Readonly<Record<string, string>> = {
  "pull-snapshot": "pull-snapshot, where answers of 100 cards are read",
  "merge-local": "merge-local, where each portion goes over the bridge to the database as one text",
};

const describeTasks = (tasks: readonly PageTask[]): string => {
  const { ms, busyMs } = tasks.reduce((longest, task) => (task.ms > longest.ms ? task : longest));
  const long = tasks.filter((task) => task.ms > longTaskMs).length;
  return `${long} tasks above ${longTaskMs} ms, the longest ${ms.toFixed(0)} ms (${busyMs.toFixed(0)} on the processor)`;
};

/** Resolves when the phone has taken in the whole account. */
const signIn = async (phone: Phone, { email }: FilledAccount, cards: number): Promise<void> => {
  await phone.signIn(email);
  for (;;) {
    const { lastSyncAt, error } = await phone.page.evaluate(() => api.sync.status());
    if (error) throw new Error(error);
    if (lastSyncAt) break;
    await wait(200);
  }
  const held = await phone.page.evaluate(async () => (await api.node.completionSummary()).length);
  if (held !== cards) throw new Error(`${held} of ${cards} cards have come`);
};

/** What the first sync that pulled has told the phone's diagnostics. */
const firstSyncOf = async ({ page }: Phone): Promise<readonly SyncTrace[]> => {
  const calls = await page.evaluate(() => window.emulatedPhone.calls("SyncDiagnostics", "write"));
  const traces: readonly SyncTrace[] = calls.map(({ options }) => JSON.parse(String(options.message)));
  const first = traces.find(({ stage }) => stage === "pull-snapshot");
  return traces.filter(({ id }) => id === first?.id);
};

const requestsOf = async (work: () => Promise<unknown>): Promise<readonly ReceivedRequest[]> => {
  const { faults } = world.network;
  faults.clear();
  faults.add({ match: {}, delayMs: latencyMs });
  await work();
  return faults.received();
};

/** From here, with no page and nothing done to the answers. */
const sendBare = (requests: readonly ReceivedRequest[], atOnce: number): Promise<unknown> =>
  mapWithConcurrency(requests, atOnce, async ({ url, method, headers: { apikey = "", authorization = "" }, body }) => {
    const { origin } = new URL(url);
    const headers = { apikey, authorization, "content-type": "application/json" };
    const address = `${world.network.routes[origin]}${url.slice(origin.length)}`;
    const answer = await fetch(address, { method, headers, body: body || null });
    if (!answer.ok) throw new Error(`${answer.status} for ${url}`);
    await answer.arrayBuffer();
  });

const countByPath = (requests: readonly ReceivedRequest[]): string => {
  const byPath = Map.groupBy(requests, ({ url }) => new URL(url).pathname.replace(/^.*?\/v1\//, ""));
  return Array.from(byPath, ([path, { length }]) => `${length} ${path}`).join(", ");
};

const world = await openWorld();
try {
  const large = await fillAccount(world, largeAccount);
  const phone = await world.openPhone();
  await measureFirstPull(phone, large);
  await measureQuiet(phone, large);
  await phone.page.close();
  const merged = await fillAccount(world, mergedCards);
  for (const slowdown of [1, 4]) await measureTasks(merged, slowdown);
} finally {
  await world.close();
}
