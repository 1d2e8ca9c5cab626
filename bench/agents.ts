/*
 * Measures agents on a computer from three sides, one after another. Messages go through the
 * engine's controller and relay inside Node, over a fetch that delays each request and lets an
 * emulated computer respond. Files are saved in a browser page from a local server, while heap and
 * tasks are watched from outside. Polling is observed in the whole interface for two separate
 * minutes, by counting uses of `api` in the page and requests at the emulated network. Node has no
 * IndexedDB of its own, so one in memory is loaded before the other modules.
 */
import "fake-indexeddb/auto";
import { createHash } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { Browser, JSHandle, Page, Request as PageRequest } from "playwright-core";
import { createBackend } from "#emulators/backend/backend-host.ts";
import type { EmulatedNetwork } from "#emulators/network/serve-network.ts";
import { createBackendClient } from "#engine/backend/http/backend-client.ts";
import { RemoteAgentController } from "#engine/remote/controller/remote-agent-controller.ts";
import { RemoteAgentCloud } from "#engine/remote/relay/remote-agent-cloud.ts";
import { wait } from "#engine/shared/async.ts";
import { backendAnonKey, backendBaseUrl } from "#engine/shared/build-settings.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { codexAgentProviderId, newId } from "#engine/shared/identifiers.ts";
import { launchBrowser } from "../tests/browser.ts";
import { cloudOf, type InsertRows } from "../tests/cloud-canvases.ts";
import { openScriptPage } from "../tests/script-page.ts";
import { openWorld } from "../tests/whole-app.ts";
import { LargeComputer } from "./agents/large-computer.ts";
import type { TransferPage } from "./agents/transfer-page.ts";
import { traceTasks } from "./chat/page-tasks.ts";
import { median } from "./shared/median.ts";

/**
 * Agents on a computer whose report is 100 kB long, with 50 ms for each request: how long a message takes to its confirmed
 * card, beside the bare enqueue and one read; how often the computers are read for many callers at once; what a file of
 * 50 MiB takes of the page's memory and time; and what the whole interface asks in a minute beside
 * an agent's card, at rest and at work.
 */
const latencyMs = 50;
const rounds = 15;
/** Between the enqueue and the first look at its row. */
const firstPauseMs = 250;
const fileBytes = 50 * mebibyte;
/** Until the canvas is drawn and synced. */
const settlingMs = 10_000;

const timeOf = async (work: () => Promise<unknown>): Promise<number> => {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
};

const measureMessages = async (): Promise<void> => {
  const backend = await createBackend();
  const owner = await backend.auth.accounts.create();
  const [canvasId, cardId] = [newId(), newId()];
  const computer = new LargeComputer(backend, owner, canvasId, cardId);
  // The computer's timer sends its first report only after five seconds, so one is sent now for
  // the controller to find.
  await computer.report();
  let requests = 0;
  // Takes the place of the network: counts the request, waits, and passes it to the backend. Once
  // an enqueue is handled, the computer takes up the command. That is not awaited, so it does not
  // hold up the response.
  const slowFetch: typeof fetch = async (input, init) => {
    requests += 1;
    await wait(latencyMs);
    const request = new Request(input, init);
    const response = await backend.handle(request);
    if (request.url.endsWith("remote_agent_enqueue")) void computer.work();
    return response;
  };
  const relay = new RemoteAgentCloud({
    userId: async () => owner.id,
    clientOf: () =>
      createBackendClient({
        url: backendBaseUrl,
        apiKey: backendAnonKey,
        fetch: slowFetch,
        accessToken: async () => backend.auth.accessTokenFor(owner),
      }),
  });
  const agents = new RemoteAgentController({
    relay,
    userId: async () => owner.id,
    getNode: async () => ({ id: cardId, canvasId, providerId: codexAgentProviderId }),
    isDeleted: async () => false,
    sync: async () => undefined,
    publishCanvas: async () => undefined,
    onDeliveryProgress: () => undefined,
  });

  const command = { deviceId: computer.id, epoch: computer.epoch, canvasId, nodeId: cardId, action: "send" } as const;
  const message = { canvasId, parentId: cardId, content: "Go on", model: "", execution: { type: "codex" } } as const;
  const times = { bare: [] as number[], sent: [] as number[] };
  for (let round = 0; round < rounds; round += 1) {
    const id = newId();
    // The yardstick goes straight to the relay, without the controller, and reads its command back
    // once by the id made for this round.
    times.bare.push(
      await timeOf(async () => {
        await relay.submit({ ...command, id, text: "Go on" });
        await relay.command(id);
      }),
    );
    // As the open interface does all the time.
    await agents.devices(0);
    times.sent.push(await timeOf(() => agents.send(message)));
  }
  // The pause is only reckoned with, not waited for: a bare way of 100 ms would give (100 + 250) /
  // 100 = 3.50 times.
  const [bare, sent] = [median(times.bare), median(times.sent)];
  console.log(
    `from a message to its confirmed card: ${sent.toFixed(0)} ms, ${(sent / bare).toFixed(2)} times the bare enqueue and ` +
      `one read; with the pause between the two, these would take ${((bare + firstPauseMs) / bare).toFixed(2)} times`,
  );

  // The counter has run since the first round, so it starts anew. The 100 calls all begin before
  // one can settle, and the count shows how far they share a read.
  requests = 0;
  await Promise.all(Array.from({ length: 100 }, () => agents.devices(0)));
  console.log(`100 callers who ask for the computers at one moment: ${requests} request`);
  computer.stop();
  await backend.close?.();
};

/** Stands in the browser's page. */
declare const transferPage: TransferPage;

const measureFile = async (browser: Browser): Promise<void> => {
  const body = Buffer.alloc(fileBytes, "The tide decides. ");
  const sha256 = createHash("sha256").update(body).digest("hex");
  const server = createServer((_, response) => {
    response.writeHead(200, { "access-control-allow-origin": "*", "content-length": body.length }).end(body);
  });
  // Port 0 lets the system pick a free port, which can be read only once the server listens.
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const page = await openScriptPage(browser, new URL("agents/transfer-page.ts", import.meta.url), {
    permissions: ["local-network-access"],
  });
  // Without route handlers, the page's requests go to the server directly and not through
  // Playwright.
  await page.unrouteAll();
  const save = (isPhone: boolean) => () =>
    page.evaluate((given) => transferPage.save(...given), [url, fileBytes, sha256, isPhone] as const);
  const ways = {
    "only read, piece by piece": () => page.evaluate((address) => transferPage.readBare(address), url),
    "saved in a browser": save(false),
    "saved on an iPhone, which takes it as text": save(true),
  };
  for (const [name, work] of Object.entries(ways)) {
    // The heap gets a run of its own, so that reading it every 5 ms does not fall into the traced
    // runs.
    const peak = await heapPeakOf(page, work);
    const longest: number[] = [];
    for (let round = 0; round < 3; round += 1) {
      const { tasks } = await traceTasks(browser, page, work);
      longest.push(tasks.reduce((most, { processorMs }) => Math.max(most, processorMs), 0));
    }
    console.log(
      `a file of 50 MiB, ${name}: the heap grows by ${(peak / fileBytes).toFixed(1)} times its size at most, and the ` +
        `longest task takes ${median(longest).toFixed(0)} ms of the processor`,
    );
  }
  await page.close();
  // Connections that are kept alive would hold the server open after `close`.
  server.closeAllConnections();
  server.close();
};

/** How many bytes the page's scripts hold during the work at most, beyond those before it. */
const heapPeakOf = async (page: Page, work: () => Promise<unknown>): Promise<number> => {
  const debug = await page.context().newCDPSession(page);
  const read = async (): Promise<number> => {
    // Newer browsers also tell what lies in buffers.
    const usage: { usedSize: number; backingStorageSize?: number } = await debug.send("Runtime.getHeapUsage");
    return usage.usedSize + (usage.backingStorageSize ?? 0);
  };
  // Leftovers of an earlier run would raise the starting point, and their collection during the
  // work would hide part of the growth.
  await debug.send("HeapProfiler.collectGarbage");
  const before = await read();
  let peak = before;
  let isOver = false;
  // Not awaited yet, so that the loop can take samples meanwhile. `finally` ends the loop after a
  // failure too.
  const working = work().finally(() => {
    isOver = true;
  });
  while (!isOver) {
    // With 10 MB before and samples of 60, 110 and 40, the peak is 110 and the result 100, which
    // is 2.0 times a file of 50 MB.
    peak = Math.max(peak, await read());
    await wait(5);
  }
  await working;
  return peak - before;
};

/** The interface's calls and the requests that come of them. */
const measurePolling = async (): Promise<void> => {
  const world = await openWorld();
  const person = await world.backend.auth.accounts.create();
  const [canvasId, cardId] = [newId(), newId()];
  const computer = new LargeComputer(world.backend, person, canvasId, cardId);
  try {
    await computer.report();
    await addAgentCard(await cloudOf(world, person), canvasId, cardId);
    const phone = await world.openPhone();
    await phone.signIn(person.email);
    const { page } = phone;
    await page.locator(".turn-question").dispatchEvent("click");
    await page.locator(".node-detail .composer-shell textarea").waitFor();
    // Added only after signing in and opening the card, so the preparation goes without this
    // delay.
    world.network.faults.add({ match: {}, delayMs: latencyMs });
    // The handle leaves the counting object in the page, so each later `jsonValue` reads the
    // counts of that moment. A plain `evaluate` would give a copy that no longer changes.
    const calls = await page.evaluateHandle(countCalls);
    await wait(settlingMs);

    await reportMinute(world.network, page, calls, "beside an agent's finished card");
    await computer.beginTurn();
    await wait(settlingMs);
    await reportMinute(world.network, page, calls, "while the agent works on that canvas");
  } finally {
    computer.stop();
    await world.close();
  }
};

type Calls = Readonly<Record<string, number>>;

const reportMinute = async (
  { faults }: EmulatedNetwork,
  page: Page,
  calls: JSHandle<Calls>,
  name: string,
): Promise<void> => {
  const finished: PageRequest[] = [];
  const note = (request: PageRequest): void => void finished.push(request);
  page.on("requestfinished", note);
  const startedAt = Date.now();
  // Earlier calls are taken off: 40 after 12 makes 28 in this minute. A function first used during
  // the minute is missing here and starts from 0.
  const before = await calls.jsonValue();
  await wait(60_000);
  const after = Object.entries(await calls.jsonValue());
  const received = faults.received().filter(({ at }) => at >= startedAt);
  page.off("requestfinished", note);
  console.log(`a minute ${name}, with the whole interface open`);
  for (const [call, count] of after) {
    const times = count - (before[call] ?? 0);
    if (times > 0) console.log(`  ${times} calls of ${call}`);
  }
  // The browser does not tell of the end of every request. Those that it tells of stand for the rest.
  const finishedByPath = Map.groupBy(finished, (request) => pathOf(request.url()));
  for (const [path, { length }] of Map.groupBy(received, ({ url }) => pathOf(url))) {
    const sizes = await Promise.all((finishedByPath.get(path) ?? []).map((request) => request.sizes()));
    const told = sizes.reduce((sum, { responseBodySize }) => sum + responseBodySize, 0);
    // The mean size of the requests told of, times the number received: 12 received, and 10 told
    // of with 50,000 bytes together, make 12 * 50,000 / 10 / 1,000 = 60 kB. Where none is told of,
    // the divisor is 1 and the result 0 kB.
    const kilobytes = (length * told) / Math.max(1, sizes.length) / 1_000;
    console.log(`  ${length} requests to ${path}, about ${kilobytes.toFixed(0)} kB`);
  }
};

/**
 * The query is dropped, so requests that differ only in their filters fall together. The path is
 * cut after its first `/v1/`: `/rest/v1/nodes` becomes `nodes`, and a path without it stays whole.
 */
const pathOf = (address: string): string => {
  const url = new URL(address);
  // Reads go through the phone's bridge.
  return new URL(url.searchParams.get("u") ?? url).pathname.replace(/^.*?\/v1\//, "");
};

const addAgentCard = async (insert: InsertRows, canvasId: string, cardId: string): Promise<void> => {
  const times = { created_at: 1, updated_at: 1 };
  await insert("canvases", [{ id: canvasId, title: "Tides", ...times }]);
  const texts = { user_message: "When does the ferry leave?", assistant_message: "The tide decides." };
  const agent = { provider_id: codexAgentProviderId, model: "gpt-5.5-codex", status: "done" };
  await insert("nodes", [{ id: cardId, canvas_id: canvasId, ...texts, ...agent, ...times }]);
};

/** Runs in the page. From then on, the result tells how often each function of `api` was used. */
const countCalls = (): Calls => {
  // Playwright sends the function as source text, so it can use nothing else from this module;
  // `api` is the page's own.
  const calls: Record<string, number> = {};
  // Kept before `api` is replaced below. Looked up later, the name would lead back to the proxy
  // itself.
  const whole = api as unknown as Readonly<Record<string, Readonly<Record<string, unknown>>>>;
  const counted = (group: string) =>
    new Proxy({} as Record<string, unknown>, {
      // The count rises when the function is looked up, and the real one is handed over.
      get: (_, name: string) => {
        calls[`${group}.${name}`] = (calls[`${group}.${name}`] ?? 0) + 1;
        return whole[group]?.[name];
      },
    });
  // `api.node` gives a proxy for the group `node`, and `.tree` on that raises the count of
  // `node.tree`.
  const value = new Proxy({}, { get: (_, group: string) => counted(group) });
  Object.defineProperty(globalThis, "api", { value, configurable: true });
  return calls;
};

await measureMessages();
const browser = await launchBrowser();
await measureFile(browser);
await browser.close();
await measurePolling();
