import type { EventHub, SyncStatusEvent } from "#engine/shared/event-hub.ts";
import { isSameData } from "#engine/shared/plain-data.ts";

export type SyncStatus = SyncStatusEvent;

const nothingSynced: SyncStatus = {
  syncing: false,
  lastSyncAt: null,
  dataChangedAt: null,
  error: null,
  warning: null,
  attachmentIssues: [],
  pendingReason: null,
};

/** How sync stands. Whoever shows it is told of every change. */
export class SyncStatusBoard {
  readonly #events: EventHub;
  readonly #now: () => number;
  #status = nothingSynced;

  constructor(events: EventHub, now: () => number) {
    this.#events = events;
    this.#now = now;
  }

  get current(): SyncStatus {
    return this.#status;
  }

  update(changes: Partial<SyncStatus>): void {
    const next = { ...this.#status, ...changes };
    if (isSameData(next, this.#status)) return;
    this.#status = next;
    this.broadcast();
  }

  /** The workspace must be shown anew. The time always rises, also when the clock does not. */
  raiseDataChanged(changes: Partial<SyncStatus> = {}): void {
    this.update({ ...changes, dataChangedAt: Math.max(this.#now(), (this.#status.dataChangedAt ?? 0) + 1) });
  }

  /** `syncing` stays: only its run ends that. */
  reset(): void {
    this.update({ ...nothingSynced, syncing: this.#status.syncing });
  }

  broadcast(): void {
    this.#events.emit("syncStatus", this.#status);
  }
}
