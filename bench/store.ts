import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { openTestDatabases } from "#emulators/phone/testing/open-sqlite.ts";
import { SqliteStateStorage } from "#engine/store/storage/sqlite-state-storage.ts";
import { launchBrowser } from "../tests/browser.ts";
import { openScriptPage } from "../tests/script-page.ts";
import { StoreWorkload } from "./store/workload.ts";

/**
 * Saving one new answer of 8 kB, beside copying the whole workspace and turning it into text; the memory in use after many
 * answers, beside that of the workspace alone; and the merge of a new device's first pull. On a phone's SQLite, and on the
 * object database of a real browser.
 */
const workspaceSizes = [5_000, 20_000];
const pullSizes = [5_000, 10_000];
const answers = 200;

type Step = "createWorkspace" | "saveAll" | "openAll" | "answerCards" | "queueAll" | "copyAll" | "firstPull";

interface Place extends AsyncDisposable {
  readonly name: string;
  /** Runs a step of the workload and gives its milliseconds. */
  run(step: Step, count?: number): Promise<number>;
  heapInUse(): Promise<number>;
}

const measureSaves = async (openPlace: () => Promise<Place>, cards: number): Promise<void> => {
  await using place = await openPlace();
  const before = await place.heapInUse();
  await place.run("createWorkspace", cards);
  const workspaceHeap = (await place.heapInUse()) - before;
  const savingAll = await place.run("saveAll");
  const opening = await place.run("openAll");
  const saving = await place.run("answerCards", answers);
  const heap = (await place.heapInUse()) - before;
  await place.run("queueAll");
  const savingQueued = await place.run("answerCards", answers);
  const copying = await place.run("copyAll");
  console.log(
    `${place.name}, ${cards} cards: an answer is saved in ${saving.toFixed(1)} ms, ${(saving / copying).toFixed(4)} of a whole copy, ` +
      `and ${(savingQueued / copying).toFixed(4)} while every card waits for its upload; ` +
      `memory after ${answers} answers ${(heap / workspaceHeap).toFixed(2)} times the workspace; ` +
      `saving all takes ${(savingAll / copying).toFixed(1)} whole copies, opening it ${(opening / copying).toFixed(1)}`,
  );
};

const measurePulls = async (openPlace: () => Promise<Place>): Promise<void> => {
  const times: number[] = [];
  let name = "";
  for (const cards of pullSizes) {
    await using place = await openPlace();
    name = place.name;
    const rounds: number[] = [];
    for (let round = 0; round < 4; round += 1) rounds.push(await place.run("firstPull", cards));
    times.push(Math.min(...rounds));
  }
  const [few = 0, many = 0] = times;
  console.log(
    `${name}: a first pull of ${pullSizes.join(" and ")} cards is merged in ${times.map(Math.round).join(" and ")} ms: ` +
      `twice the cards, ${(many / few).toFixed(2)} times as long`,
  );
};

setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");

const openPhone = async (): Promise<Place> => {
  const folder = await mkdtemp(join(tmpdir(), "store-bench-"));
  const databases = openTestDatabases(folder);
  let opened = 0;
  const workload = new StoreWorkload(async () => {
    opened += 1;
    return SqliteStateStorage.open(await databases.open(`workspace_${opened}`));
  });
  return {
    name: "SQLite",
    run: async (step, count = 0) => (await workload[step](count)) ?? 0,
    heapInUse: async () => {
      collectGarbage();
      return process.memoryUsage().heapUsed;
    },
    [Symbol.asyncDispose]: async () => {
      databases.close();
      await rm(folder, { recursive: true });
    },
  };
};

/** Stands in the browser's page. */
declare const workload: StoreWorkload;

const openBrowser = async (): Promise<Place> => {
  const browser = await launchBrowser();
  const page = await openScriptPage(browser, new URL("store/browser-page.ts", import.meta.url));
  const debug = await page.context().newCDPSession(page);
  return {
    name: "Browser",
    run: (step, count = 0) =>
      page.evaluate(async ([name, argument]) => (await workload[name](argument)) ?? 0, [step, count] as const),
    heapInUse: async () => {
      await debug.send("HeapProfiler.collectGarbage");
      return (await debug.send("Runtime.getHeapUsage")).usedSize;
    },
    [Symbol.asyncDispose]: () => browser.close(),
  };
};

for (const openPlace of [openPhone, openBrowser]) {
  for (const cards of workspaceSizes) await measureSaves(openPlace, cards);
  await measurePulls(openPlace);
}
