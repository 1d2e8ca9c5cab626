/*
 * Drives the composer as a user would, by pressing its button and waiting for the phase that the
 * page shows, and prints what it measures. Three reports share one signed-in phone, and their
 * order counts: loading comes first, because any earlier press would already have fetched the
 * scripts. The stuck service is next and has to take its fault away before the two minutes are
 * recorded. The recordings are timed last, on a page of their own. The world is closed even when a
 * report throws.
 */
import type { Browser, CDPSession, Page } from "playwright-core";
import { requireValue } from "#engine/shared/async.ts";
import { maxDictationSeconds } from "#ui/composer/dictation/encode-wav.ts";
import { openScriptPage } from "../tests/script-page.ts";
import { openWorld, type Phone, type World } from "../tests/whole-app.ts";
import { traceTasks } from "./chat/page-tasks.ts";
import { median } from "./shared/median.ts";
import type {} from "./voice/recording-page.ts";

/**
 * Dictation in the built app, with a microphone that beeps: what its first press loads; whether two minutes of it make the
 * page's memory grow or hold up its thread; how it ends when nothing gets through to the service any more; and whether the
 * longest recordings take longer to check and encode, for their length, than short ones.
 */
const rounds = 9;

const press = (page: Page): Promise<void> => page.locator(".composer-dictation").click();
/**
 * Waits longer than the longest dictation, as a recording may run to its limit before the phase
 * changes: a limit of 120 seconds allows 150.
 */
const phase = (page: Page, name: string): Promise<void> =>
  page.locator(`[data-dictation-phase=${name}]`).waitFor({ timeout: (maxDictationSeconds + 30) * 1_000 });

/** What the page has loaded of its own scripts, with their texts. */
const loadedScripts = (page: Page): Promise<readonly string[]> =>
  page.evaluate(() => {
    const names = performance.getEntriesByType("resource").map(({ name }) => name);
    // The set keeps a script that was requested twice from counting twice.
    const scripts = new Set(names.filter((name) => /\/assets\/.*\.js$/.test(name)));
    return Promise.all([...scripts].map(async (name) => (await fetch(name)).text()));
  });

const reportLoading = async ({ page }: Phone): Promise<void> => {
  await page.waitForLoadState("networkidle");
  const before = await loadedScripts(page);
  // Looks for texts inside the scripts, whatever their files are called. One match ends the whole
  // benchmark with an error.
  for (const mark of ["dictation-pcm", "input_audio_buffer.append", "oai-events"]) {
    if (before.some((text) => text.includes(mark))) throw new Error(`The app loads "${mark}" before anybody speaks`);
  }
  await press(page);
  await phase(page, "recording");
  const after = await loadedScripts(page);
  await page.keyboard.press("Escape");
  // Only texts that were absent before the press count as its cost. Sizes are characters of
  // unpacked script, so 250,000 of them print as 250 kB.
  const [atStart, more] = [before, after.filter((text) => !before.includes(text))].map(
    (texts) => texts.join("").length / 1_000,
  );
  console.log(`the first press loads ${more?.toFixed(0)} kB of script, after ${atStart?.toFixed(0)} kB at the start`);
};

/** Of everything that the page's thread holds, in bytes, once it has cleaned up. */
const usedMemory = async (cdp: CDPSession): Promise<number> => {
  // Without this, garbage that is merely not yet collected would look like growth.
  await cdp.send("HeapProfiler.collectGarbage");
  const { usedSize, backingStorageSize } = await cdp.send("Runtime.getHeapUsage");
  // The contents of array buffers lie outside the script heap, so usedSize alone would miss audio
  // held in them.
  return usedSize + backingStorageSize;
};

const reportTwoMinutes = async (browser: Browser, { page }: Phone): Promise<void> => {
  const cdp = await page.context().newCDPSession(page);
  await press(page);
  await phase(page, "recording");
  await page.waitForTimeout(10_000);
  const early = await usedMemory(cdp);
  // Ends before the recording does: with a limit of 120 seconds, 10 have passed and 100 are
  // traced, so the second reading falls at about 110, still during dictation.
  const { tasks } = await traceTasks(browser, page, () => page.waitForTimeout((maxDictationSeconds - 20) * 1_000));
  const late = await usedMemory(cdp);
  // Nothing is pressed here; the dictation runs into its own limit, and the text is read after
  // that.
  await phase(page, "idle");
  const text = await page.getByRole("textbox", { name: "Message" }).inputValue();
  // The two maxima are sought separately and may belong to different tasks.
  const longest = (time: "ms" | "processorMs"): string =>
    tasks.reduce((most, task) => Math.max(most, task[time]), 0).toFixed(0);
  const tooLong = tasks.filter(({ ms }) => ms > 50).length;
  console.log(`two minutes of dictation write ${text.length} characters, with ${tooLong} tasks above 50 ms`);
  console.log(`  the longest takes ${longest("ms")} ms; on the processor, ${longest("processorMs")} ms at most`);
  console.log(
    `  memory at their end: ${(late / 1e6).toFixed(1)} MB, ${(late / early).toFixed(2)} times that at the start`,
  );
};

const reportStuckSocket = async ({ network }: World, { page }: Phone): Promise<void> => {
  // Has to stand before the press, so that the connection meets it from its beginning.
  network.faults.add({ match: { path: "/dictation/live" }, stopsReading: true });
  await press(page);
  await phase(page, "recording");
  const started = performance.now();
  await phase(page, "idle");
  const seconds = (performance.now() - started) / 1_000;
  const message = await page.getByRole("alert").innerText();
  console.log(`a service that reads nothing ends it after ${seconds.toFixed(0)} s: ${message}`);
  // Otherwise the next report would dictate to the same stuck service.
  network.faults.clear();
};

const reportRecordings = async (browser: Browser): Promise<void> => {
  const page = await openScriptPage(browser, new URL("voice/recording-page.ts", import.meta.url));
  const times = {
    speech: [] as number[],
    shortSpeech: [] as number[],
    file: [] as number[],
    shortFile: [] as number[],
  };
  // Short and long take turns within each round, so that a machine that slows down over time
  // affects both alike.
  for (let round = 0; round < rounds; round += 1) {
    times.shortSpeech.push(await page.evaluate((seconds) => timeSpeech(seconds), maxDictationSeconds / 10));
    times.speech.push(await page.evaluate((seconds) => timeSpeech(seconds), maxDictationSeconds));
    times.shortFile.push(await page.evaluate(() => timeFile(0.1)));
    times.file.push(await page.evaluate(() => timeFile(1)));
  }
  // A ratio near 10 means that time grows in step with length: 300 ms against 30 ms prints 10.0. A
  // higher one means that long recordings cost more for their length.
  const compare = (name: string, long: readonly number[], short: readonly number[]): void =>
    console.log(
      `${name} is on its way after ${median(long).toFixed(0)} ms, ` +
        `${(median(long) / median(short)).toFixed(1)} times one of a tenth of the length`,
    );
  compare("speech of two minutes", times.speech, times.shortSpeech);
  compare("a file of 20 MB", times.file, times.shortFile);
};

const world = await openWorld();
try {
  const phone = await world.openPhone();
  const browser = requireValue(phone.page.context().browser(), "The page has no browser");
  await phone.signIn("New account");
  await phone.restart();
  await reportLoading(phone);
  await reportStuckSocket(world, phone);
  await reportTwoMinutes(browser, phone);
  await reportRecordings(browser);
} finally {
  await world.close();
}
