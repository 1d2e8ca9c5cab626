import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SyncBackoff } from "#engine/shared/sync-backoff.ts";
import { every, type Polling, startPolling } from "./start-polling.ts";

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

/** Follows polls whose reads take a second each, and tells when each began and what came of them. */
const poll = (polling: Partial<Polling<number>> & Pick<Polling<number>, "pauseMs">, failures = 0) => {
  const begun: number[] = [];
  const heard: unknown[] = [];
  const read = async (): Promise<number> => {
    const number = begun.push(Date.now());
    await new Promise((done) => setTimeout(done, 1_000));
    if (number <= failures) throw number;
    return number;
  };
  const onFailure = (error: unknown): void => void heard.push(`failed ${error}`);
  const backoff = new SyncBackoff(Date.now, () => 1);
  const stop = startPolling({ read, onResult: (number) => heard.push(number), onFailure, ...polling }, backoff);
  return { begun, heard, stop };
};

test.each([
  ["at regular times", { pauseMs: every(5_000) }, [0, 5_000, 10_000]],
  ["soon after a read that took longer than the period", { pauseMs: every(500) }, [0, 1_100, 2_200]],
  ["a while after each read, and none at once", { pauseMs: () => 3_000, pauseFirst: true }, [3_000, 7_000, 11_000]],
])("it reads %s", async (_, polling, times) => {
  const { begun, stop } = poll(polling);
  await vi.advanceTimersByTimeAsync(times.at(-1) ?? 0);
  stop();
  expect(begun).toEqual(times);
});

test("failures in a row lengthen the pauses, and a success ends that", async () => {
  const { begun, heard, stop } = poll({ pauseMs: every(1_500) }, 3);
  await vi.advanceTimersByTimeAsync(20_000);
  stop();
  expect(begun.slice(0, 5)).toEqual([0, 3_000, 8_000, 17_000, 18_500]);
  expect(heard.slice(0, 4)).toEqual(["failed 1", "failed 2", "failed 3", 4]);
});

test.each([0, 1])("once stopped, it tells nothing of the read under way and begins no other", async (failures) => {
  const { begun, heard, stop } = poll({ pauseMs: () => 0 }, failures);
  stop();
  await vi.advanceTimersByTimeAsync(10_000);
  expect([begun, heard]).toEqual([[0], []]);
});
