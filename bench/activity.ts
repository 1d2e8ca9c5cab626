/*
 * Puts a browser window's globals into Node, loads the interface's stores and search on top of
 * them, and runs them against workspaces stored in SQLite in a temporary folder. The interface
 * reaches a workspace through the global `api`, which the next workspace replaces, so the
 * measurements have to run one after another. The long lists and the render counts are taken in a
 * real browser instead, through functions that a page script sets up. The renders come last, since
 * they switch NODE_ENV for the rest of the process.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Window } from "happy-dom";
import { openTestDatabases } from "#emulators/phone/testing/open-sqlite.ts";
import type { ConversationInbox } from "#engine/notices/conversation-inbox.ts";
import { nextTask } from "#engine/shared/async.ts";
import { emptyWorkspaceState, type WorkspaceState } from "#engine/store/records/workspace-state.ts";
import { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import { SqliteStateStorage } from "#engine/store/storage/sqlite-state-storage.ts";
import { MemoryVault } from "#engine/store/testing/memory-vault.ts";
import { sampleCanvas, sampleNode } from "#engine/store/testing/sample-records.ts";
import { launchBrowser } from "../tests/browser.ts";
import { openScriptPage } from "../tests/script-page.ts";
import { screens } from "../tests/whole-app.ts";
import type {} from "./activity/activity-page.tsx";
import { slowDown } from "./canvas/page-watching.ts";
import { median } from "./shared/median.ts";
import { saveWorkspace } from "./shared/save-workspace.ts";

/**
 * How often the activity and the canvas list render for the words of an answer, beside 2,000 cards and 200 notices; what a
 * search over 300 canvases of 40 cards takes, beside reading them and looking through their texts once, and for how many
 * canvases a press waits meanwhile; what marking a notice read takes with 20,000 stored ones, beside 200; and for how long
 * thousands of hits and a full list of notices hold a phone up whose processor is slowed four times.
 */
process.env.NODE_ENV = "production";
const page = new Window({ url: "http://localhost" });
const pageGlobals = [
  "document",
  "localStorage",
  "requestAnimationFrame",
  "cancelAnimationFrame",
  "CustomEvent",
] as const;
Object.assign(globalThis, { window: page, ...Object.fromEntries(pageGlobals.map((name) => [name, page[name]])) });

/**
 * Static imports are carried out before any statement of a module, so these would load before the
 * globals above exist. Awaited imports keep the order.
 */
const { saveSettings, refreshSettings } = await import("#ui/store/account/settings-actions.ts");
const { resetAppStore } = await import("#ui/store/reset-app-store.ts");
const { activityInboxStore } = await import("#ui/store/activity/activity-inbox-store.ts");
const { markNoticesRead } = await import("#ui/shell/activity/inbox/notice-actions.ts");
const { keepInbox } = await import("#ui/shell/activity/inbox/keep-inbox.ts");
const { searchCanvases } = await import("#ui/shell/search/search-canvases.ts");
const { searchableNodeFields } = await import("#ui/shell/search/search-snippet.ts");

const timeOf = async (work: () => Promise<unknown>): Promise<number> => {
  const start = performance.now();
  await work();
  return performance.now() - start;
};

const folder = await mkdtemp(join(tmpdir(), "activity-bench-"));
const databases = openTestDatabases(folder);
let opened = 0;
/**
 * Fields left out of `stored` come from the empty state. The interface's stores outlive a
 * workspace, so they are reset once `api` leads to the new one, and only then are the settings
 * read again.
 */
const openWorkspace = async (stored: Partial<WorkspaceState>): Promise<WorkspaceRepository> => {
  opened += 1;
  const storage = await SqliteStateStorage.open(await databases.open(`workspace_${opened}`));
  await saveWorkspace(storage, { ...emptyWorkspaceState(), ...stored });
  const repository = await WorkspaceRepository.open({ storage }, new MemoryVault());
  const node = { tree: (canvasId: string) => repository.getTree(canvasId) };
  const settings = { get: () => repository.getSettings(), set: repository.setSettings.bind(repository) };
  Object.assign(globalThis, { api: { node, settings } });
  resetAppStore();
  await refreshSettings();
  return repository;
};

const measureSearch = async (): Promise<void> => {
  const canvases = Array.from({ length: 300 }, (_, index) => sampleCanvas({ id: `canvas ${index}` }));
  // 60 characters repeated 30 times make 1,800 for a card and 72,000 for the 40 cards of a canvas.
  // The searched word does not occur in them.
  const text = "The moon pulls the sea, and so the water rises twice a day. ".repeat(30);
  const nodes = canvases.flatMap(({ id: canvasId }) =>
    Array.from({ length: 40 }, (_, index) =>
      sampleNode({ id: `${canvasId} ${index}`, canvasId, createdAt: index, assistantMessage: `${text}${index}` }),
    ),
  );
  const repository = await openWorkspace({ canvases, nodes });
  const request = { query: "Heron", titles: true, fields: searchableNodeFields };
  const readAll = async (): Promise<void> => {
    for (const { id } of canvases) {
      for (const card of await repository.getTree(id)) {
        for (const field of searchableNodeFields) card[field].toLowerCase().includes("heron");
      }
    }
  };
  const [bare, search]: [number[], number[]] = [[], []];
  // Both ways take turns within a round, so that a slow spell of the machine meets both.
  for (let round = 0; round < 7; round += 1) {
    bare.push(await timeOf(readAll));
    search.push(await timeOf(() => searchCanvases(canvases, request, new AbortController().signal)));
  }
  let read = 0;
  let most = 0;
  // Put in place only after the timed rounds, so that counting costs them nothing.
  api.node.tree = (canvasId) => {
    read += 1;
    return repository.getTree(canvasId);
  };
  const replaced = new AbortController();
  const running = searchCanvases(canvases, request, replaced.signal);
  // A press can be handled only when the search gives way to another task. The reads that begin
  // between asking for a task and getting it are those that the press waits for: from 12 to 13 is
  // one canvas.
  for (let press = 0; press < 50; press += 1) {
    const before = read;
    await nextTask();
    most = Math.max(most, read - before);
  }
  replaced.abort();
  // Reads from here on belong to a search that has been replaced. The await below lets the last of
  // them happen before they are counted.
  const readBefore = read;
  await running;
  console.log(
    `a search takes ${median(search).toFixed(0)} ms, ${(median(search) / median(bare)).toFixed(2)} times one bare pass; ` +
      `a press waits for ${most} canvas at most, and a replaced search reads ${read - readBefore} more`,
  );
};

const inboxOf = (count: number): ConversationInbox =>
  Object.fromEntries(
    Array.from({ length: count }, (_, index) => {
      // Cutting off the nine characters of `terminal:` leaves the node's id, which is 000000 for
      // the first notice.
      const id = `terminal:${String(index).padStart(6, "0")}`;
      const notice = { id, nodeId: id.slice(9), canvasId: "canvas", kind: "error", receivedAt: index + 1 } as const;
      const texts = {
        body: "The harbour is closed. ".repeat(7),
        promptPreview: "When does the ferry leave? ".repeat(5),
      };
      // Only the last 200 stay open: of 20,000, the first 19,800 are read and dismissed, while
      // with 200 or fewer none is. Both runs of marks thus have equally many open notices and
      // differ in how many are stored.
      return [
        id,
        { notice: { ...notice, ...texts }, ...(index < count - 200 && { read: true, dismissed: true as const }) },
      ];
    }),
  );

const measureMarks = async (count: number): Promise<number> => {
  await openWorkspace({ canvases: [sampleCanvas()] });
  // The store is shared by the whole process and would still hold the notices of the run before.
  activityInboxStore.reset();
  await saveSettings({ conversationInbox: inboxOf(count) });
  const stop = keepInbox();
  await nextTask();
  const times: number[] = [];
  // `slice` copies, so the loop keeps its 25 notices while the marks change the store.
  for (const { id } of activityInboxStore.getState().items.slice(0, 25)) {
    times.push(
      await timeOf(async () => {
        // One further task belongs to the time, so that work which a mark puts off until then is
        // counted too.
        await markNoticesRead([id]);
        await nextTask();
      }),
    );
  }
  stop();
  return median(times);
};

const measureLists = async (): Promise<void> => {
  const browser = await launchBrowser();
  const phone = await openScriptPage(browser, new URL("activity/activity-page.tsx", import.meta.url), screens.phone);
  await slowDown(phone);
  // For the types, each of these may be undefined, hence the `?.` below and the empty defaults of
  // `compare`.
  const [fewHits, manyHits, fewRows, manyRows]: number[][] = [[], [], [], []];
  for (let round = 0; round < 5; round += 1) {
    fewHits?.push(await phone.evaluate(() => timeHits(20)));
    manyHits?.push(await phone.evaluate(() => timeHits(12_000)));
    fewRows?.push(await phone.evaluate((inbox) => timeActivity(inbox), inboxOf(10)));
    manyRows?.push(await phone.evaluate((inbox) => timeActivity(inbox), inboxOf(200)));
  }
  await browser.close();
  const compare = (many: readonly number[] = [], few: readonly number[] = []): string =>
    `${median(many).toFixed(0)} ms, ${(median(many) / median(few)).toFixed(2)} times the ${median(few).toFixed(0)} ms`;
  console.log(`a search that finds 12,000 cards holds a slow phone up for ${compare(manyHits, fewHits)} with 20`);
  console.log(`the activity with 200 notices does so for ${compare(manyRows, fewRows)} with 10`);
};

const measureRenders = async (): Promise<void> => {
  // React counts them only in the form that it has for developers.
  process.env.NODE_ENV = "development";
  const browser = await launchBrowser();
  const phone = await openScriptPage(browser, new URL("activity/activity-page.tsx", import.meta.url), screens.phone);
  await slowDown(phone);
  const [before, after] = await phone.evaluate((inbox) => countRenders(2_000, inbox), inboxOf(200));
  console.log(
    `500 words of an answer render the open activity and the canvas list ${after} times, after ${before} before`,
  );
  await browser.close();
};

await measureSearch();
/**
 * The elements are awaited from left to right, so the small inbox is done before the large one
 * begins.
 */
const [few, many] = [await measureMarks(200), await measureMarks(20_000)];
console.log(
  `marking one notice read takes ${many.toFixed(1)} ms with 20,000 stored, ${(many / few).toFixed(1)} times the ${few.toFixed(1)} ms with 200`,
);
await measureLists();
await measureRenders();
databases.close();
await rm(folder, { recursive: true });
