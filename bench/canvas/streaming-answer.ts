import type { Browser, Locator, Page } from "playwright-core";
import { addDictatedModel } from "../../tests/dictated-model.ts";
import { openWorld, screens } from "../../tests/whole-app.ts";
import { type PageTask, traceTasks } from "../chat/page-tasks.ts";
import { slowDown } from "./page-watching.ts";

/**
 * An answer of 30,000 characters with 50 formulas grows in the open card, on a phone whose processor is slowed four times,
 * while somebody types in the composer: the page's longest task, and how long a key takes to show beside the same keys
 * at rest and in a bare text field, which tells the browser's own share. The app lets 200 characters go in a second, so
 * this takes three minutes or more.
 */
const answerLength = 30_000;
const formulas = 50;
const keyPauseMs = 400;
const keysAtRest = 30;

const opening = "The **tide** is a sum of cosines, and the boat crosses while the `depth` allows. ";
const prose = "There are two windows a day, shortest at neap tide. 鹭湾一天有两个窗口，小潮时最短。";

/** One formula each, and in turn the other things that answers are made of. */
const section = (index: number): string => {
  const formula = String.raw`h_{${index}}(t) = h_0 + \sum_{i=1}^{n} \frac{A_i}{\sqrt{2\pi}} \cos(\omega_i t - \varphi_i)`;
  const extras = [
    "1. Ask the harbour for the constants.\n2. Put them in.\n3. Keep a reserve.",
    "| Day | Morning | Evening |\n|---|---|---|\n| Mon | 02:12 | 14:31 |\n| Wed | 03:37 | 16:01 |",
    "```python\ndef level(t):\n    return MEAN + sum(a * cos(w * t - p) for a, w, p in PARTS)\n```",
  ];
  const set = index % 2 === 0 ? `$$\n${formula}\n$$` : `The depth is $${formula}$ at any time.`;
  const head = `## Window ${index + 1}\n\n${set}\n\n${extras[index % extras.length]}\n\n`;
  return `${`${head}${opening}`.padEnd(answerLength / formulas - 3, prose)}.\n\n`;
};

const answer = Array.from({ length: formulas }, (_, index) => section(index)).join("");

declare global {
  /** The milliseconds from a key's press until the screen shows it, for each key that took long enough to be told. */
  var keyDelays: number[];
}

/** The browser tells of no key that shows sooner, and of the others in steps of 8 ms. */
const shortestToldMs = 16;

/** Runs in the page. The browser's own count includes the wait behind other tasks, and the way of the frame to the screen. */
const noteKeyDelays = (durationThreshold: number): void => {
  globalThis.keyDelays = [];
  const wanted = { type: "event", durationThreshold };
  new PerformanceObserver((events) => {
    for (const { duration } of events.getEntriesByName("keydown")) keyDelays.push(duration);
  }).observe(wanted);
};

/** Types into the emptied field while the condition holds, and answers the delays of the keys, shortest first. */
const typeWhile = async (field: Locator, goesOn: (keys: number) => boolean): Promise<readonly number[]> => {
  const page = field.page();
  await field.fill("");
  // Looking for it again among thousands of elements would be a long task of the benchmark's own.
  const element = await field.elementHandle();
  let keys = 0;
  for (; goesOn(keys); keys += 1) {
    await page.keyboard.press(keys % 6 === 5 ? "Space" : "a");
    await page.waitForTimeout(keyPauseMs);
  }
  if ((await element?.inputValue())?.length !== keys) throw new Error("Keys were lost on their way to the field");
  const told = await page.evaluate(() => keyDelays.splice(0));
  return Array.from({ length: keys }, (_, key) => told[key] ?? shortestToldMs).sort((one, other) => one - other);
};

const typeInBareField = async (browser: Browser): Promise<readonly number[]> => {
  const page = await browser.newPage(screens.phone);
  await page.setContent('<meta name="viewport" content="width=device-width"><textarea></textarea>');
  await slowDown(page);
  await page.evaluate(noteKeyDelays, shortestToldMs);
  const delays = await typeWhile(page.locator("textarea"), (keys) => keys < keysAtRest);
  await page.close();
  return delays;
};

const send = async (page: Page, message: string): Promise<void> => {
  await page.locator(".composer-shell textarea").fill(message);
  await page.locator(".composer-send").tap();
};

/** Asking the page again and again would be work of its own. */
const whenAnswered = (page: Page): Promise<void> =>
  page.evaluate(
    () =>
      new Promise<void>((done, failed) => {
        api.events.onNodeDone(() => setTimeout(done, 1_000));
        api.events.onNodeError(({ message }) => failed(new Error(message)));
      }),
  );

const checkWhatIsShown = async (page: Page): Promise<void> => {
  const set = await page.locator(".detail-turn:last-child .katex").count();
  if (set !== formulas) throw new Error(`The card shows ${set} of ${formulas} formulas`);
  const below = await page
    .locator(".node-detail-scroll")
    .evaluate((view) => view.scrollHeight - view.scrollTop - view.clientHeight);
  if (below > 2) throw new Error(`The view stayed ${below} px behind the answer`);
};

const reportTasks = (tasks: readonly PageTask[]): void => {
  const describe = (some: readonly PageTask[]): string => {
    const longest = some.reduce((most, { ms }) => Math.max(most, ms), 0);
    return `${some.filter(({ ms }) => ms > 100).length} above 100 ms, the longest ${longest.toFixed(0)} ms`;
  };
  console.log(`${answer.length} characters with ${formulas} formulas into the open card`);
  console.log(`  tasks in which the browser packs its heap: ${describe(tasks.filter(({ packsHeap }) => packsHeap))}`);
  console.log(`  all other tasks: ${describe(tasks.filter(({ packsHeap }) => !packsHeap))}`);
};

const reportKeys = (meanwhile: readonly number[], atRest: readonly number[], bare: readonly number[]): void => {
  // A browser that told of no key at all would pass for one that shows them all at once.
  if (meanwhile.every((ms) => ms === shortestToldMs)) throw new Error("The browser has not timed the keys");
  const median = (delays: readonly number[]): number => delays[Math.floor(delays.length / 2)] ?? 0;
  const ratio = (median(meanwhile) / median(atRest)).toFixed(2);
  const tooLate = meanwhile.filter((ms) => ms > 100).length;
  console.log(`  a key shows after ${median(meanwhile).toFixed(0)} ms, ${ratio} times as late as at rest`);
  console.log(`  at rest after ${median(atRest).toFixed(0)} ms, in a bare field after ${median(bare).toFixed(0)} ms`);
  console.log(
    `  ${tooLate} of ${meanwhile.length} keys after more than 100 ms, the slowest after ${meanwhile.at(-1)?.toFixed(0)} ms`,
  );
};

const world = await openWorld();
try {
  const phone = await world.openPhone("android", { screen: "phone" });
  const { page } = phone;
  const browser = page.context().browser();
  if (!browser) throw new Error("The page has no browser to trace");
  await phone.signIn("New account");
  const { dictate } = await addDictatedModel(world, phone);
  await phone.restart();

  // The first message of a start also loads the vendors' library, which bench/chat.ts measures.
  dictate({ text: "Gladly." });
  await Promise.all([whenAnswered(page), send(page, "Will you help me with the tides?")]);

  const bare = await typeInBareField(browser);
  await slowDown(page);
  await page.evaluate(noteKeyDelays, shortestToldMs);
  const composer = page.locator(".composer-shell textarea");
  const atRest = await typeWhile(composer, (keys) => keys < keysAtRest);

  dictate({ text: answer });
  let isAnswered = false;
  const answered = whenAnswered(page).finally(() => {
    isAnswered = true;
  });
  await send(page, "Work out every window");
  await page.locator(".detail-turn:nth-of-type(2)").waitFor();
  const { result: meanwhile, tasks } = await traceTasks(browser, page, () => typeWhile(composer, () => !isAnswered));
  await answered;
  await checkWhatIsShown(page);
  reportTasks(tasks);
  reportKeys(meanwhile, atRest, bare);
} finally {
  await world.close();
}
