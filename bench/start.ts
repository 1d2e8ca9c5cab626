import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import type { Browser } from "playwright-core";
import { build } from "vite";
import { createBackend } from "#emulators/backend/backend-host.ts";
import { serveNetwork } from "#emulators/network/serve-network.ts";
import { type PhoneServer, startPhone } from "#emulators/phone/start-phone.ts";
import { openTestSecureStore } from "#emulators/phone/testing/open-secure-store.ts";
import { openTestDatabases } from "#emulators/phone/testing/open-sqlite.ts";
import { type SessionRecord, serializeSession } from "#engine/backend/session/session-record.ts";
import { accountsKey, activeSessionKey } from "#engine/backend/session/stored-sessions.ts";
import { emptyWorkspaceState, type WorkspaceState } from "#engine/store/records/workspace-state.ts";
import { SqliteStateStorage } from "#engine/store/storage/sqlite-state-storage.ts";
import { sampleCanvas, sampleNode } from "#engine/store/testing/sample-records.ts";
import { launchBrowser } from "../tests/browser.ts";
import { median } from "./shared/median.ts";
import { saveWorkspace } from "./shared/save-workspace.ts";

/**
 * The start of the built app on a processor slowed four times: from opening the page to the installed `api` and to
 * the painted workspace, with 200 canvases and 10,000 cards on the phone, beside the same start with none; the first change
 * after it beside later ones; and the size of what is loaded until then.
 */
const canvases = 200;
const cards = 10_000;
const answerLength = 2_000;
const rounds = 9;

const session: SessionRecord = {
  accessToken: "token",
  refreshToken: "token",
  tokenType: "bearer",
  expiresAt: Date.now() + 86_400_000,
  userId: "8d7c1e0e-5d0c-4a38-9b5f-0b5f6f1f0a11",
  email: "mei@example.com",
  refreshMode: "oauth",
  clientId: "client",
};

const fullWorkspace = (): Partial<WorkspaceState> => ({
  canvases: Array.from({ length: canvases }, (_, index) => sampleCanvas({ id: `canvas-${index}` })),
  nodes: Array.from({ length: cards }, (_, index) =>
    sampleNode({
      id: crypto.randomUUID(),
      canvasId: `canvas-${index % canvases}`,
      userMessage: `Question ${index}: why do the tides rise?`,
      assistantMessage: `Answer ${index}. ${"The moon pulls the sea. ".repeat(answerLength)}`.slice(0, answerLength),
      usage: { inputTokens: 10, outputTokens: 500 },
      position: { x: index, y: index },
      createdAt: index + 1,
      updatedAt: index + 1,
    }),
  ),
});

/** Somebody's phone, on which they are signed in. Returns its id. */
const preparePhone = async (phones: string, workspace: Partial<WorkspaceState>): Promise<string> => {
  const id = crypto.randomUUID();
  using databases = openTestDatabases(join(phones, id, "databases"));
  const storage = await SqliteStateStorage.open(await databases.open("mossferry"));
  const bound = { boundUserId: session.userId, syncInitialized: true, lastMutationAt: cards };
  await saveWorkspace(storage, { ...emptyWorkspaceState(), ...bound, ...workspace });
  const secureStore = openTestSecureStore(join(phones, id, "secure-storage.json"));
  await secureStore.setItem(activeSessionKey, serializeSession(session));
  await secureStore.setItem(accountsKey, JSON.stringify([serializeSession(session)]));
  return id;
};

interface Start {
  readonly engineMs: number;
  readonly workspaceMs: number;
  /** The addresses of what the page had fetched by then. */
  readonly loaded: readonly string[];
}

interface Saves {
  readonly firstMs: number;
  readonly laterMs: number;
}

declare global {
  var started: Promise<Start>;
}

/** Runs in the page. Asking from outside would add the time that the question takes, to the short start above all. */
const noteStart = (shown: string): void => {
  const { defineProperty } = Object;
  let engineMs = 0;
  Object.defineProperty = (target, name, property) => {
    if (name === "api" && Object.is(target, globalThis)) engineMs = performance.now();
    return defineProperty(target, name, property);
  };
  globalThis.started = new Promise((resolve) => {
    const look = (): void => {
      if (!document.querySelector(shown)) requestAnimationFrame(look);
      else {
        const loaded = performance.getEntriesByType("resource").map((entry) => entry.name);
        // The task after the frame's callbacks finds it painted.
        setTimeout(() => resolve({ engineMs, workspaceMs: performance.now(), loaded }));
      }
    };
    look();
  });
};

/** Runs in the page: moves a card again and again, each time until it is saved. */
const timeSaves = async (nodeId: string): Promise<Saves> => {
  const times: number[] = [];
  for (let x = 0; x < 10; x += 1) {
    const begun = performance.now();
    await api.node.updatePosition(nodeId, x, 0);
    times.push(performance.now() - begun);
  }
  const [firstMs = 0, ...later] = times;
  return { firstMs, laterMs: later.sort((one, other) => one - other)[Math.floor(later.length / 2)] ?? 0 };
};

const startApp = async (
  browser: Browser,
  { url }: PhoneServer,
  phoneId: string,
  stored: number,
): Promise<Start & Partial<Saves>> => {
  const context = await browser.newContext();
  await context.addInitScript((id) => {
    localStorage.setItem("emulated-phone-id", id);
    localStorage.setItem("mossferry.onboarding.v2", "dismissed");
  }, phoneId);
  await context.addInitScript(noteStart, stored > 0 ? ".turn-node" : ".composer-shell");
  const page = await context.newPage();
  const slowdown = await context.newCDPSession(page);
  await slowdown.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  await page.goto(url);
  const start = await page.evaluate(() => started);
  const found = await page.evaluate(async () => (await api.node.completionSummary()).map(({ id }) => id));
  const saves = found[0] && (await page.evaluate(timeSaves, found[0]));
  await context.close();
  if (found.length !== stored) throw new Error(`The app started with ${found.length} of ${stored} cards`);
  return { ...start, ...saves };
};

const compressedSize = async (file: string): Promise<number> => gzipSync(await readFile(file)).length;

const folder = await mkdtemp(join(tmpdir(), "start-bench-"));
const [pageFolder, phones] = [join(folder, "page"), join(folder, "phones")];
await build({ logLevel: "warn", build: { outDir: pageFolder } });
// The backend lets this version in and is otherwise out of reach, so that no sync runs into the start.
const network = await serveNetwork([await createBackend()]);
network.faults.add({ match: { path: "/model-proxy/access" }, response: { status: 200, body: { allowed: true } } });
network.faults.add({ match: {}, drop: "before" });
const phone = await startPhone({ port: 0, network, dataFolder: phones, page: { folder: pageFolder } });
const browser = await launchBrowser();

const ids = { empty: await preparePhone(phones, {}), full: await preparePhone(phones, fullWorkspace()) };
const starts = { empty: [] as Start[], full: [] as (Start & Partial<Saves>)[] };
for (let round = 0; round < rounds; round += 1) {
  starts.empty.push(await startApp(browser, phone, ids.empty, 0));
  starts.full.push(await startApp(browser, phone, ids.full, cards));
}
for (const [moment, words] of [
  ["engineMs", "the engine is ready"],
  ["workspaceMs", "the workspace is on screen"],
] as const) {
  const empty = median(starts.empty.map((start) => start[moment]));
  const full = median(starts.full.map((start) => start[moment]));
  console.log(
    `with ${cards} cards ${words} after ${full.toFixed(0)} ms, ` +
      `${(full / empty).toFixed(2)} times the ${empty.toFixed(0)} ms with none`,
  );
}

const firstSave = median(starts.full.map(({ firstMs = 0 }) => firstMs));
const laterSave = median(starts.full.map(({ laterMs = 0 }) => laterMs));
console.log(
  `the first change is saved after ${firstSave.toFixed(0)} ms, ` +
    `${(firstSave / laterSave).toFixed(2)} times the ${laterSave.toFixed(0)} ms of a later one`,
);

// All else that the page fetches is the emulated phone's.
const paths = starts.full.flatMap(({ loaded }) => loaded.map((address) => new URL(address).pathname));
const files = new Set(paths.filter((path) => path.startsWith("/assets/")));
const sizes = await Promise.all(["index.html", ...files].map((file) => compressedSize(join(pageFolder, file))));
const total = sizes.reduce((sum, size) => sum + size, 0);
console.log(`until then it loads ${sizes.length} files, compressed ${(total / 1_000).toFixed(0)} kB`);

await browser.close();
await phone.close();
await network.close();
await rm(folder, { recursive: true });
