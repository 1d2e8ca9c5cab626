/*
 * Slows a page's processor and measures what the page does while a caller's work runs. The
 * measuring functions plant a watcher in the page, await the work, then stop the watcher and read
 * its state through the handle they kept. The watcher has to be in place before the work starts,
 * or early changes and frames are missed.
 */
import type { Page } from "playwright-core";

export const slowDown = async (page: Page): Promise<void> => {
  await (await page.context().newCDPSession(page)).send("Emulation.setCPUThrottlingRate", { rate: 4 });
};

/** From the call in the page to the last frame that changed anything on its canvas, in milliseconds. */
export const timeOpening = async (page: Page, open: () => Promise<unknown>): Promise<number> => {
  const watch = await page.evaluateHandle(() => {
    const times = { started: 0, painted: 0, changed: 0 };
    // The work has to dispatch this event on the window itself; without it, started stays 0 and
    // the result counts from the page's time origin.
    window.addEventListener("opening", () => Object.assign(times, { started: performance.now() }), { once: true });
    const observer = new MutationObserver((records) => {
      if (!records.some(({ target }) => target instanceof Element && target.closest(".react-flow"))) return;
      times.changed = performance.now();
      // The timeout set inside the frame callback runs after that frame's rendering, so painted
      // falls behind the change it belongs to.
      requestAnimationFrame(() => setTimeout(() => Object.assign(times, { painted: performance.now() })));
    });
    observer.observe(document, { subtree: true, childList: true, attributes: true });
    return { times, observer };
  });
  await open();
  // Settled means that the last change has been painted and 700 ms have passed since. With started
  // 100, changed 400 and painted 416, the wait ends after 1,116 and the answer is 316, without the
  // quiet time.
  await page.waitForFunction(
    ({ times }) => times.painted > Math.max(times.started, times.changed) && performance.now() - times.painted > 700,
    watch,
    { polling: 100 },
  );
  return await watch.evaluate(({ times, observer }) => {
    observer.disconnect();
    return times.painted - times.started;
  });
};

export const framesPerSecond = async (page: Page, work: () => Promise<void>): Promise<number> => {
  const counter = await page.evaluateHandle(() => {
    const count = { frames: 0, started: performance.now(), request: 0 };
    const tick = (): void => {
      count.frames += 1;
      count.request = requestAnimationFrame(tick);
    };
    count.request = requestAnimationFrame(tick);
    return count;
  });
  await work();
  // 110 frames in 2,000 ms give 55 a second.
  return await counter.evaluate(({ frames, started, request }) => {
    cancelAnimationFrame(request);
    return (frames * 1_000) / (performance.now() - started);
  });
};

export interface PageChanges {
  /** For each change the element's class, what changed in it, and its text by the end. */
  readonly changes: readonly string[];
  /**
   * Counts added elements that are cards themselves, not cards inside a larger added element; one
   * that is added twice counts twice.
   */
  readonly cardsMounted: number;
  readonly animations: number;
}

/** What happens to the page's elements during the work. */
export const watchChanges = async (page: Page, work: () => Promise<unknown>): Promise<PageChanges> => {
  const watch = await page.evaluateHandle(() => {
    const records: MutationRecord[] = [];
    const observer = new MutationObserver((more) => records.push(...more));
    observer.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
    return { records, observer };
  });
  await work();
  return await watch.evaluate(({ records, observer }) => {
    observer.disconnect();
    const added = records.flatMap(({ addedNodes }) => [...addedNodes]);
    return {
      changes: records.map(({ target, type, attributeName }) => {
        // A change of text has a text node as its target, which has no class, so its parent stands
        // for it.
        const element = target instanceof Element ? target : target.parentElement;
        return `${element?.getAttribute("class")}: ${attributeName ?? type}, "${element?.textContent.slice(0, 60)}"`;
      }),
      cardsMounted: added.filter((node) => node instanceof Element && node.matches(".react-flow__node")).length,
      animations: document.getAnimations().filter(({ playState }) => playState === "running").length,
    };
  });
};
