import type { Page } from "playwright-core";

/**
 * Makes the page's longer timers, from this length on, a hundred times as long: on a busy machine, what leaves the screen
 * by itself would be gone before anybody has seen it.
 */
export const stretchTimers = (page: Page, fromMs: number): Promise<void> =>
  page.evaluate((shortest) => {
    const { setTimeout } = window;
    const stretched = (run: TimerHandler, delay = 0, ...given: readonly unknown[]): number =>
      setTimeout(run, delay >= shortest ? 100 * delay : delay, ...given);
    Object.assign(window, { setTimeout: stretched });
  }, fromMs);
