import type { Page } from "playwright-core";

/** A stretch in which the page's thread could neither draw nor take a tap. */
export interface PageTask {
  /** The stage of the sync in which it ended. */
  readonly stage: string;
  readonly ms: number;
  /** Without the time in which the machine did other work. */
  readonly busyMs: number;
}

/** As the browser records it; times in microseconds. */
interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  readonly tid: number;
  readonly ts: number;
  readonly dur?: number;
  readonly tdur?: number;
}

const markPrefix = "sync:";

/** The tasks of the page from the first sync that begins during the work. The browser counts them: no probe runs beside. */
export const recordTasks = async (page: Page, work: () => Promise<unknown>): Promise<readonly PageTask[]> => {
  const browser = page.context().browser();
  if (!browser) throw new Error("The page has no browser");
  await page.evaluate(markStages, markPrefix);
  await browser.startTracing(page, { categories: ["disabled-by-default-devtools.timeline", "blink.user_timing"] });
  await work();
  const events: readonly TraceEvent[] = JSON.parse(String(await browser.stopTracing())).traceEvents;
  const marks = events.filter(({ name }) => name.startsWith(markPrefix)).sort((one, other) => one.ts - other.ts);
  return events.flatMap(({ name, pid, tid, ts, dur = 0, tdur = 0 }) => {
    const mark =
      name === "RunTask" && marks.findLast((one) => one.pid === pid && one.tid === tid && one.ts <= ts + dur);
    return mark ? [{ stage: mark.name.slice(markPrefix.length), ms: dur / 1_000, busyMs: tdur / 1_000 }] : [];
  });
};

/** The way from the page to an Android phone. */
declare const androidBridge: { postMessage(message: string): void };

/** Runs in the page. Sync tells the phone's diagnostics of each stage that it enters. */
const markStages = (prefix: string): void => {
  const { postMessage } = androidBridge;
  androidBridge.postMessage = (message) => {
    if (message.length < 1_000 && message.includes('"SyncDiagnostics"')) {
      const { kind, stage } = JSON.parse(JSON.parse(message).options.message);
      if (kind === "sync") performance.mark(prefix + stage);
    }
    postMessage(message);
  };
};
