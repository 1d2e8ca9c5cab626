import { expect, test } from "vitest";
import { SecureStorageError } from "#engine/shared/errors.ts";
import { type SyncTrace, startSyncTrace } from "./sync-trace.ts";

test("a trace tells the stages and their times, and of an error only its kind", () => {
  const traces: SyncTrace[] = [];
  let now = 10;
  const trace = startSyncTrace(
    (record) => traces.push(record),
    () => now,
  );
  now += 5.4;
  trace.stage("prepare-local");
  now += 2.2;
  trace.finish("failed", new SecureStorageError("read", { code: "osError", message: "An OS error occurred (-34018)" }));
  const id = traces[0]?.id;
  expect(traces).toEqual([
    { kind: "sync", id, event: "start", stage: "auth", elapsedMs: 0, stageElapsedMs: 0 },
    { kind: "sync", id, event: "stage", stage: "prepare-local", elapsedMs: 5, stageElapsedMs: 0 },
    {
      kind: "sync",
      id,
      event: "failed",
      stage: "prepare-local",
      elapsedMs: 8,
      stageElapsedMs: 2,
      error: "Error",
      storageOperation: "read",
      storageCode: "osError",
      osStatus: -34018,
    },
  ]);
});

test("a trace that cannot be written stops nothing", () => {
  const trace = startSyncTrace(() => {
    throw new Error("No diagnostics");
  });
  trace.stage("complete");
  trace.finish("complete");
});
