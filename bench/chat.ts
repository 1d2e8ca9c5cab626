import type { Browser, Page } from "playwright-core";
import { launchBrowser } from "../tests/browser.ts";
import { type BenchSite, openBenchSite } from "./chat/bench-site.ts";
import type { CallTimes, ChatBench, MessageTimes, Strain } from "./chat/browser-page.ts";
import { traceTasks } from "./chat/page-tasks.ts";
import { median } from "./shared/median.ts";

/**
 * A chat in the built app in a real browser, on a workspace of 5,000 cards: when the client library is loaded; what a
 * message takes on its way to the model and back, beside the same call made with the library alone; whether the page still
 * draws and takes new messages while much is answered at once; and whether long streams get slower to read.
 */
const rounds = 60;
/** Vendors write token by token. These come three to five times as fast as theirs. */
const longAnswers = { answers: 3, pieces: 7_500, piece: "潮汐涨落" };
const strains: Readonly<Record<string, Strain>> = {
  "three answers of 30,000 characters": { ...longAnswers, seconds: 30 },
  "the same, held up on their way and then all at once": { ...longAnswers, seconds: 0 },
};

/** Stands in the browser's page. */
declare const chatBench: ChatBench;

const openPage = async (page: Page, { url }: BenchSite, path: string): Promise<void> => {
  await page.goto(`${url}/${path}`);
  await page.addScriptTag({ type: "module", url: "/bench.js" });
  await page.waitForFunction(() => "chatBench" in globalThis);
};

const libraryModule = /\/node_modules\/(?:ai|@ai-sdk\/[^/]+)\//;

const reportLoading = async (page: Page, { loaded }: BenchSite): Promise<void> => {
  const hasLibrary = (): boolean => loaded.some(({ moduleIds }) => moduleIds.some((id) => libraryModule.test(id)));
  const kilobytes = (): number => Math.round(loaded.reduce((sum, { code }) => sum + code.length, 0) / 1_000);
  await page.waitForLoadState("networkidle");
  if (hasLibrary()) throw new Error("The app loads the client library before any model is called");
  const atStart = kilobytes();
  const { toRequest } = await page.evaluate(() => chatBench.timeMessage());
  if (!hasLibrary()) throw new Error("The client library did not come with the first call");
  console.log(`the app starts with ${atStart} kB of script, without the client library`);
  console.log(`the first message loads ${kilobytes() - atStart} kB, and is asked after ${toRequest.toFixed(0)} ms`);
};

const reportCallTimes = async (page: Page): Promise<void> => {
  const messages: MessageTimes[] = [];
  const bareCalls: CallTimes[] = [];
  for (let round = 0; round < rounds; round += 1) {
    bareCalls.push(await page.evaluate(() => chatBench.timeBareCall()));
    messages.push(await page.evaluate(() => chatBench.timeMessage()));
  }
  const report = (name: string, bareStep: keyof CallTimes, timeOf: (times: MessageTimes) => number): void => {
    const time = median(messages.map(timeOf));
    const ratio = time / median(bareCalls.map((times) => times[bareStep]));
    console.log(`${name}: ${time.toFixed(1)} ms, ${ratio.toFixed(2)} times the client library alone`);
  };
  report("from the message to its request", "toRequest", ({ toRequest }) => toRequest);
  report("  without the storing of its card", "toRequest", ({ toRequest, storing }) => toRequest - storing);
  report("from the first byte to the first text", "toText", ({ toText }) => toText);
  report("  to the first delta, one step of the pacing later", "toText", ({ toShown }) => toShown);
};

const reportStrains = async (browser: Browser, page: Page): Promise<void> => {
  const calmSends: number[] = [];
  for (let round = 0; round < rounds; round += 1) calmSends.push(await page.evaluate(() => chatBench.timeSend()));
  for (const [name, strain] of Object.entries(strains)) {
    const run = () => page.evaluate((each) => chatBench.strain(each), strain);
    const { result: sends, tasks } = await traceTasks(browser, page, run);
    const longest = (time: "ms" | "processorMs"): string =>
      tasks.reduce((most, task) => Math.max(most, task[time]), 0).toFixed(0);
    const tooLong = tasks.filter(({ ms }) => ms > 50).length;
    const ratio = (median(sends) / median(calmSends)).toFixed(1);
    console.log(`${name}: ${tooLong} tasks above 50 ms`);
    console.log(`  the longest takes ${longest("ms")} ms; on the processor, ${longest("processorMs")} ms at most`);
    console.log(`  a new message has its card after ${ratio} times the usual time`);
  }
};

const site = await openBenchSite();
const browser = await launchBrowser();
try {
  const page = await browser.newPage();
  page.on("pageerror", (error) => console.error(error));
  await openPage(page, site, "empty");
  await page.evaluate(() => chatBench.storeWorkspace());
  await openPage(page, site, "index.html");
  await page.waitForFunction(() => "api" in globalThis);
  await reportLoading(page, site);
  await reportCallTimes(page);
  await reportStrains(browser, page);
} finally {
  await browser.close();
  site.close();
}
// The reading of every vendor's streams.
await import("./answer-streams.ts");
