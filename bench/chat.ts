import { fileURLToPath } from "node:url";
import type { Browser, Page } from "playwright-core";
import { build, type InlineConfig, type Rolldown } from "vite";
import { launchBrowser } from "../tests/browser.ts";
import type { CallTimes, ChatBench, Strain } from "./chat/browser-page.ts";

/**
 * A chat in a real browser, on a workspace of 5,000 cards: what a message takes on its way to the model and back, beside
 * the same call made with the client library alone; when the client library is loaded; and whether the page still draws
 * and takes new messages while much is answered at once.
 */
const rounds = 30;
const piece = "潮汐由月亮引力引起。";
const strains: Readonly<Record<string, Strain>> = {
  "three long answers": { answers: 3, pieces: 3_000, piece, seconds: 12 },
  "a hundred answers": { answers: 100, pieces: 100, piece, seconds: 10 },
  "an answer of 20,000 letters, each by itself and all at once": { answers: 1, pieces: 20_000, piece: "t", seconds: 0 },
};

type Chunk = Rolldown.OutputChunk;

const buildChunks = async (config: InlineConfig): Promise<readonly Chunk[]> => {
  const result = await build({ logLevel: "warn", ...config, build: { ...config.build, write: false } });
  const output =
    "output" in result ? result.output : Array.isArray(result) ? result.flatMap((part) => part.output) : [];
  return output.filter((file) => file.type === "chunk");
};

/** The chunks that a page waits for before it can do anything. */
const firstLoad = (chunks: readonly Chunk[]): readonly Chunk[] => {
  const names = new Set(chunks.filter(({ isEntry }) => isEntry).map(({ fileName }) => fileName));
  for (const name of names) {
    for (const imported of chunks.find(({ fileName }) => fileName === name)?.imports ?? []) names.add(imported);
  }
  return chunks.filter(({ fileName }) => names.has(fileName));
};

const libraryModule = /\/node_modules\/(?:ai|@ai-sdk\/[^/]+)\//;
const carriesLibrary = ({ moduleIds }: Chunk): boolean => moduleIds.some((id) => libraryModule.test(id));

const reportFirstLoad = (name: string, chunks: readonly Chunk[]): void => {
  const first = firstLoad(chunks);
  const size = first.reduce((sum, { code }) => sum + code.length, 0) / 1_000;
  const library = first.some(carriesLibrary) ? "WITH the client library" : "without the client library";
  console.log(`${name}: the first load is ${size.toFixed(0)} kB, ${library}`);
};

/** Stands in the browser's page. */
declare const chatBench: ChatBench;

/** Opens the page, and notes which files it asks for. */
const openPage = async (browser: Browser, chunks: readonly Chunk[], loaded: Chunk[]): Promise<Page> => {
  const page = await browser.newPage();
  page.on("pageerror", (error) => console.error(error));
  await page.route("**", (route) => {
    const path = new URL(route.request().url()).pathname.slice(1);
    const chunk = chunks.find(({ fileName }) => fileName === path);
    if (!chunk) return route.fulfill({ contentType: "text/html", body: "<!doctype html>" });
    loaded.push(chunk);
    return route.fulfill({ contentType: "text/javascript", body: chunk.code });
  });
  await page.goto("http://localhost/");
  await page.addScriptTag({ type: "module", url: `/${chunks.find(({ isEntry }) => isEntry)?.fileName}` });
  await page.waitForFunction(() => "chatBench" in globalThis);
  return page;
};

const median = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? 0;

const compareTimes = (engine: readonly CallTimes[], bare: readonly CallTimes[]): void => {
  const steps = { toRequest: "from the message to its request", toWords: "from the first byte to the first words" };
  for (const step of ["toRequest", "toWords"] as const) {
    const [whole, alone] = [engine, bare].map((times) => median(times.map((time) => time[step])));
    const ratio = ((whole ?? 0) / (alone ?? 1)).toFixed(1);
    console.log(`${steps[step]}: ${whole?.toFixed(1)} ms, ${ratio} times the client library alone`);
  }
};

const chunks = await buildChunks({
  configFile: false,
  build: {
    target: "esnext",
    rolldownOptions: { input: fileURLToPath(new URL("chat/browser-page.ts", import.meta.url)) },
  },
});
reportFirstLoad("a page with the chat engine", chunks);
reportFirstLoad("the app's page", await buildChunks({}));

const browser = await launchBrowser();
const loaded: Chunk[] = [];
const page = await openPage(browser, chunks, loaded);
const loadedBefore = loaded.some(carriesLibrary);
const first = await page.evaluate(() => chatBench.timeMessage());
if (loadedBefore || !loaded.some(carriesLibrary)) throw new Error("The library did not come with the first call");
console.log(`the first message of all brings the library along, and is asked after ${first.toRequest.toFixed(0)} ms`);

const times = { engine: [] as CallTimes[], bare: [] as CallTimes[] };
for (let round = 0; round < rounds; round += 1) {
  times.bare.push(await page.evaluate(() => chatBench.timeBareCall()));
  times.engine.push(await page.evaluate(() => chatBench.timeMessage()));
}
compareTimes(times.engine, times.bare);

const calmSends: number[] = [];
for (let round = 0; round < rounds; round += 1) calmSends.push(await page.evaluate(() => chatBench.timeSend()));
for (const [name, strain] of Object.entries(strains)) {
  const { longTasks, sends } = await page.evaluate((each) => chatBench.strain(each), strain);
  const longest =
    longTasks.length > 0 ? `${Math.max(...longTasks)} ms, ${longTasks.length} above 50 ms` : "under 50 ms";
  const ratio = (median(sends) / median(calmSends)).toFixed(1);
  console.log(`${name}: longest task ${longest}; a new message has its card after ${ratio} times the usual time`);
}
await browser.close();
