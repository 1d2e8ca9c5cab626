/*
 * Drives the backoff with a hand-set clock and fixed chance, which makes the waits exact numbers.
 */
import { expect, test } from "vitest";
import { SyncBackoff } from "./sync-backoff.ts";

test("waits twice as long after each failure, up to a minute, and not at all after a success", () => {
  let now = 1_000;
  const backoff = new SyncBackoff(
    () => now,
    () => 1,
  );
  expect(Array.from({ length: 7 }, () => backoff.failure())).toEqual([2, 4, 8, 16, 32, 60, 60].map((s) => s * 1_000));
  now += 59_999;
  expect([backoff.ready(), backoff.remaining()]).toEqual([false, 1]);
  // The clock now stands 86,340,001 ms before the failure, a distance beyond the 60,000 ms wait.
  now -= 86_400_000;
  expect(backoff.ready()).toBe(true);
  backoff.failure();
  expect(backoff.ready()).toBe(false);
  backoff.success();
  expect([backoff.ready(), backoff.remaining()]).toEqual([true, 0]);
  // The least chance gives 2,000 × 0.75.
  expect(new SyncBackoff(undefined, () => 0).failure()).toBe(1_500);
});
