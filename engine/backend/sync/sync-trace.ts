import { nextTraceId } from "../http/request-diagnostics.ts";
import { errorKind, type StorageErrorFields, storageErrorFields } from "../http/traced-errors.ts";

/** The steps of a sync in their order. */
export const syncStages = [
  "auth",
  "prepare-local",
  "read-revisions",
  "pull-snapshot",
  "merge-local",
  "cleanup-local",
  "push-records",
  "push-deletions",
  "cleanup-remote",
  "notifications",
  "download-attachments",
  "check-secrets",
  "complete",
] as const;
export type SyncStage = (typeof syncStages)[number];

/** A line of the phone's diagnostics. It tells how long a sync takes and where it ends, and nothing of its content. */
export interface SyncTrace extends StorageErrorFields {
  readonly kind: "sync";
  readonly id: number;
  readonly event: "start" | "stage" | SyncOutcome;
  readonly stage: SyncStage;
  readonly elapsedMs: number;
  readonly stageElapsedMs: number;
  readonly error?: string;
}

export type SyncOutcome = "complete" | "failed" | "cancelled";

export interface RunningSyncTrace {
  stage(name: SyncStage): void;
  finish(outcome: SyncOutcome, error?: unknown): void;
}

export const startSyncTrace = (
  sink: (trace: SyncTrace) => void,
  now: () => number = () => performance.now(),
): RunningSyncTrace => {
  const id = nextTraceId();
  const startedAt = now();
  let stage: SyncStage = "auth";
  let stageStartedAt = startedAt;

  const emit = (event: SyncTrace["event"], error?: unknown): void => {
    const at = now();
    const elapsedMs = Math.round(at - startedAt);
    const stageElapsedMs = Math.round(at - stageStartedAt);
    const failure = error ? { error: errorKind(error), ...storageErrorFields(error) } : {};
    try {
      sink({ kind: "sync", id, event, stage, elapsedMs, stageElapsedMs, ...failure });
    } catch {
      // Diagnostics must not stop what they watch.
    }
  };

  emit("start");
  return {
    stage: (name) => {
      stage = name;
      stageStartedAt = now();
      emit("stage");
    },
    finish: emit,
  };
};
