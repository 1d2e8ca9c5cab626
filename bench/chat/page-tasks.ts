import type { Browser, Page } from "playwright-core";

/** A stretch in which the page's thread did one thing, in milliseconds. */
export interface PageTask {
  readonly ms: number;
  /** Without the time in which a busy machine ran something else. */
  readonly processorMs: number;
  /**
   * The browser packs its heap to give memory back, when it sees fit. That takes as long in a bare page that holds
   * the same text.
   */
  readonly packsHeap: boolean;
}

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  readonly ts: number;
  readonly dur?: number;
  readonly tdur?: number;
}

const marker = "This is the page's thread";

/**
 * Every task of the page's thread while the work runs, from the browser's own trace. What a page can observe of long tasks
 * leaves out those that run no script, and so most collections of garbage.
 */
export const traceTasks = async <Result>(
  browser: Browser,
  page: Page,
  work: () => Promise<Result>,
): Promise<{ readonly result: Result; readonly tasks: readonly PageTask[] }> => {
  await browser.startTracing(page, { categories: ["toplevel", "v8", "blink.user_timing"] });
  const result = await work();
  // At the end, so that a trace that has run out of room is not taken for a whole one.
  await page.evaluate((name) => void performance.mark(name), marker);
  const events: readonly TraceEvent[] = JSON.parse((await browser.stopTracing()).toString()).traceEvents;
  const thread = events.find(({ name }) => name === marker);
  const ofPage = events.filter(({ pid, tid }) => pid === thread?.pid && tid === thread.tid);
  const packings = ofPage.filter(({ name }) => name === "V8.GCFinalizeMCReduceMemory");
  const tasks = ofPage
    .filter(({ name }) => name.endsWith("::RunTask"))
    .map(({ ts, dur = 0, tdur = 0 }) => ({
      ms: dur / 1_000,
      processorMs: tdur / 1_000,
      packsHeap: packings.some((packing) => ts <= packing.ts && packing.ts < ts + dur),
    }));
  if (tasks.length === 0) throw new Error("The trace does not tell of the page's tasks");
  return { result, tasks };
};
