/*
 * Builds a large repository archive, serves it to a browser page and prints how the page copes
 * with importing and querying it. The page does the work through `codebaseBench`, while this side
 * steers it and watches memory and tasks from outside. The order matters: the archive is loaded
 * before any import, and the last import is left in place because the tools are timed on it.
 */
import type { Browser, CDPSession, Page } from "playwright-core";
import { archiveByGit } from "#emulators/web/repositories/git-archive.ts";
import { mebibyte } from "#engine/shared/bytes.ts";
import { launchBrowser } from "../../tests/browser.ts";
import { openScriptPage } from "../../tests/script-page.ts";
import { traceTasks } from "../chat/page-tasks.ts";
import type { CodebaseBench } from "./codebase-page.ts";

/** Stands in the browser's page. */
declare const codebaseBench: CodebaseBench;

const fileCount = 10_000;
const textBytes = 32 * mebibyte;

/** As large a repository as a phone takes. */
const largestArchive = (): ReturnType<typeof archiveByGit> => {
  // 33,554,432 bytes over 10,000 files are 3,355 for each. The content is plain ASCII, so cutting
  // it by characters also cuts it by bytes.
  const fileBytes = Math.floor(textBytes / fileCount);
  const fileAt = (index: number): readonly [path: string, content: string] => {
    const lines = Array.from(
      { length: 80 },
      (_, line) => `export const value${index}_${line} = ${Math.sin(index * 80 + line)} + departures[${line}];`,
    );
    // A hundred folders of a hundred files: index 1234 becomes `src/part-34/file-1234.ts`.
    return [`src/part-${index % 100}/file-${index}.ts`, lines.join("\n").padEnd(fileBytes, "\n").slice(0, fileBytes)];
  };
  return archiveByGit(Object.fromEntries(Array.from({ length: fileCount }, (_, index) => fileAt(index))), "repository");
};

/** The most memory that the page's script held, with its buffers, as seen every few milliseconds. */
const watchHeap = async (session: CDPSession, work: () => Promise<unknown>): Promise<number> => {
  let isOver = false;
  let most = 0;
  // Starts at once and runs beside the work. Each answer from the browser is awaited, which lets
  // the work go on between two samples.
  const watching = (async () => {
    while (!isOver) {
      // Array buffers lie outside the script heap and are reported apart, so both are added up.
      const { usedSize, backingStorageSize = 0 } = await session.send("Runtime.getHeapUsage");
      most = Math.max(most, usedSize + backingStorageSize);
    }
  })();
  await work();
  isOver = true;
  // The last sample may still be on its way, and it counts too.
  await watching;
  return most;
};

const importOnce = (page: Page): Promise<number> => page.evaluate(() => codebaseBench.timeImport());

const reportImport = async (browser: Browser, page: Page): Promise<void> => {
  const [whole, bare]: readonly number[][] = [[], []];
  for (let round = 0; round < 3; round += 1) {
    // Both kinds take turns, so that a machine that slows down meanwhile burdens both. The bare
    // import deletes its own database; the whole one has to be removed below before the next
    // round.
    bare?.push(await page.evaluate(() => codebaseBench.timeBareImport()));
    whole?.push(await importOnce(page));
    await page.evaluate(() => codebaseBench.removeAll());
  }
  // The fastest rounds are compared: 6,000 ms against 4,000 ms prints as 6.0 s and 1.50 times.
  const [took, bareTook] = [Math.min(...(whole ?? [])), Math.min(...(bare ?? []))];
  console.log(
    `a repository of ${fileCount} files and 32 MiB is imported in ${(took / 1_000).toFixed(1)} s, ` +
      `${(took / bareTook).toFixed(2)} times unpacking and storing it`,
  );

  const listing = await page.evaluate(() => codebaseBench.timeListing());
  await page.evaluate(() => codebaseBench.removeAll());
  console.log(`  a canvas that is opened meanwhile waits ${listing.toFixed(0)} ms at most`);

  const session = await page.context().newCDPSession(page);
  // What the earlier rounds left behind would otherwise count towards the peak of this import.
  await session.send("HeapProfiler.collectGarbage");
  const heap = await watchHeap(session, () => importOnce(page));
  await page.evaluate(() => codebaseBench.removeAll());
  console.log(`  the page holds ${Math.round(heap / 1_000_000)} MB at most`);

  // Nothing is removed after this import, since `reportTools` needs a codebase on the canvas.
  // `traceTasks` throws when it finds no tasks, so the `reduce` below has a first element.
  const { tasks } = await traceTasks(browser, page, () => importOnce(page));
  const longest = tasks.reduce((one, other) => (other.processorMs > one.processorMs ? other : one));
  console.log(`  its longest task takes ${longest.processorMs.toFixed(0)} ms`);
};

const reportTools = async (page: Page): Promise<void> => {
  // The function is sent to the page as text and cannot see variables from here, so the tool's
  // name and input travel as an argument.
  const time = (name: string, input: object): Promise<number> =>
    page.evaluate(([tool, given]) => codebaseBench.timeTool(tool, given), [name, input] as const);
  const listing = await time("codebase_list_files", { depth: 4 });
  // No file holds this phrase, so no early hit can end the search.
  const searching = await time("codebase_search", { query: "nowhere to be found" });
  console.log(`  a model lists it in ${listing.toFixed(0)} ms, and searches it in vain in ${searching.toFixed(0)} ms`);
};

export const reportCodebase = async (): Promise<void> => {
  const archive = Buffer.from(await largestArchive());
  const browser = await launchBrowser();
  try {
    const page = await openScriptPage(browser, new URL("codebase-page.ts", import.meta.url));
    // The route has to stand before `loadArchive` asks for this path.
    await page.route("**/archive.zip", (route) => route.fulfill({ contentType: "application/zip", body: archive }));
    await page.evaluate(() => codebaseBench.loadArchive());
    await reportImport(browser, page);
    await reportTools(page);
  } finally {
    await browser.close();
  }
};
