/*
 * Runs the rest timer on fake time with frames drawn by hand, so the two waits, first the clock
 * and then the frames, can be checked one after the other.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { afterScrollRest } from "./scroll-rest.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a view has come to rest when frames have been drawn after a while, unless it is called off before", () => {
  let drawFrames = (): void => {};
  const callOffFrames = vi.fn();
  const afterFrames = (callback: () => void) => {
    drawFrames = callback;
    return callOffFrames;
  };
  const onRest = vi.fn();
  const callOff = afterScrollRest(onRest, afterFrames);
  vi.advanceTimersByTime(60_000);
  expect(onRest).not.toHaveBeenCalled();
  drawFrames();
  expect(onRest).toHaveBeenCalledOnce();
  callOff();
  expect(callOffFrames).toHaveBeenCalledOnce();

  // Called off at once, while the timer is still pending, so nothing may be left on the clock.
  afterScrollRest(onRest, afterFrames)();
  expect(vi.getTimerCount()).toBe(0);
});
