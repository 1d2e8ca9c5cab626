/*
 * Drives the health reporter through whole syncs on a fake clock and compares what it sends, in
 * order. The helper gives each reporter a stored map, a network that can be switched off and a
 * `sync` that starts and finishes at the same instant. Passing one map to two reporters plays a
 * restart of the app. Since an incident's count and the time of its last sending carry over from
 * one sync to the next, the steps inside a test depend on their order.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SyncHealthReporter, type SyncIncidentReport, type SyncOutcomeReport } from "./sync-health.ts";

beforeEach(() => {
  // The clock must not start at 0, because the reporter reads a time of 0 as "never sent" or
  // "nothing pending".
  vi.useFakeTimers({ now: 1_000_000 });
});
afterEach(() => {
  vi.useRealTimers();
});

const minutes = 60_000;

/** A reporter and what it sent, each as "<code> <state> <occurrences>". */
const openReporter = (stored = new Map<string, string>()) => {
  const sent: string[] = [];
  const reports: SyncIncidentReport[] = [];
  const network = { isUp: true };
  const health = new SyncHealthReporter({
    read: (key) => stored.get(key) ?? null,
    write: (key, value) => stored.set(key, value),
    send: async (owner, _device, report) => {
      if (!network.isUp) throw new Error("Offline");
      reports.push(report);
      sent.push(`${owner} ${report.code} ${report.state} ${report.occurrences}`);
    },
  });
  const sync = async (outcome: Partial<SyncOutcomeReport> = {}, owner = "ada") => {
    health.start(owner);
    health.finish({ full: true, cancelled: false, error: null, pending: null, staleError: false, ...outcome });
    // `finish` does not wait for its sending, so this lets the pending promises settle. It also
    // moves the clock on by 1 ms per sync.
    await vi.advanceTimersByTimeAsync(1);
  };
  return { health, stored, sent, reports, network, sync };
};

test("failures in a row are reported, those of the network later, and so is their end", async () => {
  const { sync, sent, reports } = openReporter();
  const error = new Error("Row is bad");
  await sync({ error });
  await sync({ error: new TypeError("Failed to fetch") });
  // Neither a cancelled sync nor a partial one without error changes the count. It stays at 2, and
  // the next error is the third, which opens the incident.
  await sync({ error, cancelled: true });
  await sync({ full: false });
  expect(sent).toEqual([]);
  await sync({ error });
  expect(sent).toEqual(["ada repeated-failure open 1"]);
  expect(reports).toMatchObject([{ category: "unknown", stage: "auth", elapsedMs: 0 }]);
  await sync({ error });
  // Still open: that waits. Its end does not.
  expect(sent).toHaveLength(1);
  await sync();
  expect(sent.slice(1)).toEqual(["ada repeated-failure recovered 2"]);
  // The completed sync set the count back to 0, and four network failures stay below their limit
  // of 5. The fifth opens the incident again with occurrence 3, as the entry kept its 2. It comes
  // 15 minutes later because a reopened incident still waits for its turn after the last sending.
  for (let count = 1; count <= 4; count += 1) await sync({ error: new TypeError("Failed to fetch") });
  expect(sent).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(15 * minutes);
  await sync({ error: new TypeError("Failed to fetch") });
  expect(sent.slice(2)).toEqual(["ada repeated-failure open 3"]);
});

test("a sync that stands still is reported while it does", async () => {
  const { health, sent, sync } = openReporter();
  health.start("ada");
  await vi.advanceTimersByTimeAsync(9 * minutes);
  // A new stage restarts the ten minutes. At 18 minutes only 9 have passed since this call, and
  // one more makes the sync stalled.
  health.touch("pull-snapshot");
  await vi.advanceTimersByTimeAsync(9 * minutes);
  expect(sent).toEqual([]);
  await vi.advanceTimersByTimeAsync(minutes);
  expect(sent).toEqual(["ada stalled open 1"]);
  await sync();
  expect(sent.slice(1)).toEqual(["ada stalled recovered 1"]);
  health.start("ada");
  health.stop();
  await vi.advanceTimersByTimeAsync(20 * minutes);
  expect(sent).toHaveLength(2);
});

test("what stays undone for a quarter of an hour is reported", async () => {
  const { sync, sent } = openReporter();
  await sync({ pending: "attachments" });
  await vi.advanceTimersByTimeAsync(15 * minutes);
  // Pending time is only checked when a sync completes, so the wait alone reports nothing.
  await sync({ pending: "attachments", staleError: true });
  expect(sent).toEqual(["ada attachments-pending open 1", "ada stale-error open 1"]);
  // Other work is now pending, but the time runs on from the first sync, so this is reported at
  // once. The attachments incident stays open until nothing at all is pending.
  await sync({ pending: "remote-updates" });
  expect(sent.slice(2)).toEqual(["ada records-pending open 1", "ada stale-error recovered 1"]);
  await sync();
  expect(sent.slice(4)).toEqual(["ada attachments-pending recovered 1", "ada records-pending recovered 1"]);
});

test("reports that could not be sent are sent later, also by the next start of the app, each for its account", async () => {
  const { sync, sent, network, stored, health } = openReporter();
  network.isUp = false;
  await sync({ staleError: true });
  network.isUp = true;
  // The failed sending blocks further ones for a minute, even though the network is back.
  await health.flush();
  expect(sent).toEqual([]);
  await vi.advanceTimersByTimeAsync(minutes);
  await health.flush();
  expect(sent).toEqual(["ada stale-error open 1"]);
  await sync({}, "bob");
  expect(sent).toHaveLength(1);

  const next = openReporter(stored);
  // The stored report goes out again with occurrence 1, since a restart treats stored entries as
  // unsent. This sync's own occurrence is counted while that sending runs and stays behind for a
  // later one.
  await next.sync({ staleError: true });
  expect(next.sent).toEqual(["ada stale-error open 1"]);
  const device = (text = "{}") => JSON.parse(text).device;
  expect(device(next.stored.get("sync-health:ada"))).toMatch(/^[0-9a-f-]{36}$/);
  expect(device(next.stored.get("sync-health:ada"))).not.toBe(device(next.stored.get("sync-health:bob")));
});

test("of what is stored, only sound reports count", async () => {
  // Numbers are forced into their range, so 9e9 becomes 1,000,000 and -1 becomes 0. An unknown
  // stage or category gets a default, and the code comes from the entry's key. Only an unknown
  // state discards the report.
  const report = { state: "open", occurrences: 9e9, elapsedMs: -1, stage: "?", category: "?", code: "?" };
  const entries = {
    stalled: { report },
    "stale-error": { report: { state: "?" } },
    unknown: { report },
    "records-pending": 1,
  };
  const { health, reports } = openReporter(new Map([["sync-health:ada", JSON.stringify({ device: "?", entries })]]));
  health.start("ada");
  await vi.advanceTimersByTimeAsync(1);
  expect(reports).toEqual([
    { code: "stalled", state: "open", occurrences: 1_000_000, elapsedMs: 0, stage: "auth", category: "unknown" },
  ]);
  const other = openReporter(new Map([["sync-health:ada", "{"]]));
  await other.sync();
  expect(other.reports).toEqual([]);
});
