import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { anySignal, createSerialQueue, mapWithConcurrency, memoizeSuccess, wait, withTimeout } from "./async.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe("a time limit", () => {
  test("fails a slow task with its own error, not with the one the task gives up with", async () => {
    let reason: unknown;
    const call = withTimeout(
      (signal) =>
        new Promise((_, reject) => {
          signal.addEventListener("abort", () => {
            reason = signal.reason;
            reject(new Error("gave up"));
          });
        }),
      1_000,
    );
    const failure = expect(call).rejects.toMatchObject({ name: "TimeoutError", message: "Request timed out" });
    await vi.advanceTimersByTimeAsync(1_000);
    await failure;
    expect(reason).toMatchObject({ name: "TimeoutError" });
  });

  test("leaves no timer behind when the task is in time", async () => {
    await expect(withTimeout(async () => "done", 1_000)).resolves.toBe("done");
    await expect(withTimeout(() => Promise.reject(new Error("refused")), 1_000)).rejects.toThrow("refused");
    expect(vi.getTimerCount()).toBe(0);
  });
});

describe("joined signals", () => {
  test("abort with the first signal and keep its reason", () => {
    const caller = new AbortController();
    const limit = new AbortController();
    const signal = anySignal(caller.signal, undefined, limit.signal);
    expect(signal.aborted).toBe(false);
    limit.abort("too slow");
    caller.abort("not wanted");
    expect(signal.reason).toBe("too slow");
  });

  test("are aborted from the start when one of them is", () => {
    expect(anySignal(new AbortController().signal, AbortSignal.abort("over")).reason).toBe("over");
  });
});

test("a serial queue runs one job at a time and goes on after a failure", async () => {
  const enqueue = createSerialQueue();
  const steps: string[] = [];
  const job = (name: string) => async () => {
    steps.push(`${name} begins`);
    await wait(10);
    steps.push(`${name} ends`);
    if (name === "first") throw new Error("broken");
    return name;
  };
  const outcomes = Promise.allSettled([enqueue(job("first")), enqueue(job("second"))]);
  await vi.runAllTimersAsync();
  expect(steps).toEqual(["first begins", "first ends", "second begins", "second ends"]);
  expect(await outcomes).toMatchObject([{ status: "rejected" }, { status: "fulfilled", value: "second" }]);
});

test("a kept result is made once, a failed attempt is made again", async () => {
  const task = vi.fn(async () => "open").mockRejectedValueOnce(new Error("busy"));
  const open = memoizeSuccess(task);
  await expect(Promise.all([open(), open()])).rejects.toThrow("busy");
  expect(await Promise.all([open(), open()])).toEqual(["open", "open"]);
  expect(task).toHaveBeenCalledTimes(2);
});

describe("work on many items", () => {
  test("keeps their order and the limit", async () => {
    let running = 0;
    let most = 0;
    const work = mapWithConcurrency([30, 10, 20, 5], 2, async (delay, index) => {
      running += 1;
      most = Math.max(most, running);
      await wait(delay);
      running -= 1;
      return `${index}: ${delay}`;
    });
    await vi.runAllTimersAsync();
    expect(await work).toEqual(["0: 30", "1: 10", "2: 20", "3: 5"]);
    expect(most).toBe(2);
  });

  test("begins nothing after a failure and ends what runs", async () => {
    const ended: number[] = [];
    const work = mapWithConcurrency([20, 10, 1, 1], 2, async (delay) => {
      await wait(delay);
      ended.push(delay);
      throw new Error(`item of ${delay}`);
    });
    const failure = expect(work).rejects.toThrow("item of 10");
    await vi.runAllTimersAsync();
    await failure;
    expect(ended).toEqual([10, 20]);
  });
});
