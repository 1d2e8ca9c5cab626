import { newId } from "#engine/shared/identifiers.ts";
import { isPlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";
import { classifySyncError, type SyncErrorCategory } from "./sync-errors.ts";
import { type SyncStage, syncStages } from "./sync-trace.ts";

/** What can be wrong with the sync of one device, in the order in which it is reported. */
export const syncIncidentCodes = [
  "repeated-failure",
  "stalled",
  "attachments-pending",
  "records-pending",
  "stale-error",
] as const;
export type SyncIncidentCode = (typeof syncIncidentCodes)[number];

const categories = ["network", "auth", "unknown", "invariant"] as const satisfies readonly (
  | SyncErrorCategory
  | "invariant"
)[];
type IncidentCategory = (typeof categories)[number];

/** What the operators of the backend learn: that a device's sync is in trouble, and nothing of what it holds. */
export interface SyncIncidentReport {
  readonly code: SyncIncidentCode;
  readonly category: IncidentCategory;
  readonly stage: SyncStage;
  readonly state: "open" | "recovered";
  readonly occurrences: number;
  /** Since the sync began that reported it last. */
  readonly elapsedMs: number;
}

export interface SyncHealthOptions {
  /** Both as `pageStorage` does: without ever failing. */
  read(key: string): string | null;
  write(key: string, value: string): void;
  /** Rejects when the report did not arrive; it is then sent later. */
  send(owner: string, device: string, report: SyncIncidentReport): Promise<void>;
  readonly now?: () => number;
}

/** How a sync ended. */
export interface SyncOutcomeReport {
  readonly full: boolean;
  readonly cancelled: boolean;
  readonly error: unknown;
  /** What it left undone. */
  readonly pending: string | null;
  /** The status still shows an error although this sync found none. */
  readonly staleError: boolean;
}

interface IncidentEntry {
  /** Not yet sent as it stands. */
  readonly dirty: boolean;
  /** 0 for never. */
  readonly sentAt: number;
  readonly report: SyncIncidentReport;
}
type IncidentEntries = Readonly<Partial<Record<SyncIncidentCode, IncidentEntry>>>;

const stalledAfterMs = 600_000;
const pendingTooLongMs = 900_000;
const sendAgainAfterMs = 900_000;
const retryAfterMs = 60_000;
const most = { occurrences: 1_000_000, elapsedMs: 86_400_000 };

/**
 * Tells the operators of devices whose sync keeps failing, stands still or never gets done, and when that is over. What
 * was not sent yet survives a restart.
 */
export class SyncHealthReporter {
  readonly #options: SyncHealthOptions;
  readonly #now: () => number;
  #owner = "";
  #device = "";
  #entries: IncidentEntries = {};
  /** In a row. */
  #failures = 0;
  /** 0 while nothing is left undone. */
  #pendingSince = 0;
  #startedAt = 0;
  #stage: SyncStage = "auth";
  #stallTimer: ReturnType<typeof setTimeout> | undefined;
  #sending = false;
  #nextFlush = 0;

  constructor(options: SyncHealthOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
  }

  /** A sync begins. */
  start(owner: string): void {
    if (owner !== this.#owner) {
      this.#owner = owner;
      this.#failures = 0;
      this.#pendingSince = 0;
      this.#nextFlush = 0;
      const stored = plainObjectFrom(this.#options.read(storageKey(owner)));
      this.#device = isDeviceId(stored?.device) ? stored.device : newId();
      this.#entries = readEntries(stored?.entries);
    }
    this.#startedAt = this.#now();
    this.touch("auth");
    void this.flush();
  }

  /** The sync has come to this stage. When none follows for long, it stands still. */
  touch(stage: SyncStage): void {
    this.#stage = stage;
    this.stop();
    this.#stallTimer = setTimeout(() => {
      this.#record("stalled", "unknown");
      void this.flush();
    }, stalledAfterMs);
  }

  /** No sync is running that could stand still. */
  stop(): void {
    clearTimeout(this.#stallTimer);
  }

  finish(outcome: SyncOutcomeReport): void {
    this.stop();
    if (!this.#owner || outcome.cancelled) return;
    if (outcome.error) this.#countFailure(outcome.error);
    else if (outcome.full) this.#checkCompleted(outcome);
    this.#save();
    void this.flush();
  }

  /** Sends what is due. */
  async flush(): Promise<void> {
    const owner = this.#owner;
    if (this.#sending || !owner || this.#now() < this.#nextFlush) return;
    this.#sending = true;
    try {
      for (const code of syncIncidentCodes) {
        const entry = this.#entries[code];
        if (!entry?.dirty || (entry.sentAt > 0 && this.#now() - entry.sentAt < sendAgainAfterMs)) continue;
        await this.#options.send(owner, this.#device, entry.report);
        if (owner !== this.#owner) return;
        if (this.#entries[code] !== entry) continue;
        this.#entries = { ...this.#entries, [code]: { ...entry, dirty: false, sentAt: this.#now() } };
        this.#save();
      }
    } catch {
      if (owner === this.#owner) this.#nextFlush = this.#now() + retryAfterMs;
    } finally {
      this.#sending = false;
    }
  }

  #countFailure(error: unknown): void {
    this.#failures += 1;
    const category = classifySyncError(error);
    // Phones lose their network all the time.
    if (this.#failures >= (category === "network" ? 5 : 3)) this.#record("repeated-failure", category);
  }

  #checkCompleted({ pending, staleError }: SyncOutcomeReport): void {
    this.#failures = 0;
    this.#recover("repeated-failure");
    this.#recover("stalled");
    if (pending) {
      this.#pendingSince ||= this.#now();
      if (this.#now() - this.#pendingSince >= pendingTooLongMs) {
        this.#record(pending === "attachments" ? "attachments-pending" : "records-pending", "unknown");
      }
    } else {
      this.#pendingSince = 0;
      this.#recover("attachments-pending");
      this.#recover("records-pending");
    }
    if (staleError) this.#record("stale-error", "invariant");
    else this.#recover("stale-error");
  }

  /** Opens an incident, or counts another occurrence. */
  #record(code: SyncIncidentCode, category: IncidentCategory): void {
    const previous = this.#entries[code];
    const report: SyncIncidentReport = {
      code,
      category,
      stage: this.#stage,
      state: "open",
      occurrences: clamp((previous?.report.occurrences ?? 0) + 1, 1, most.occurrences),
      elapsedMs: clamp(this.#now() - this.#startedAt, 0, most.elapsedMs),
    };
    this.#entries = { ...this.#entries, [code]: { dirty: true, sentAt: previous?.sentAt ?? 0, report } };
    this.#save();
  }

  /** Closes an incident if it is open. That is news, so it does not wait its turn. */
  #recover(code: SyncIncidentCode): void {
    const entry = this.#entries[code];
    if (entry?.report.state !== "open") return;
    const report: SyncIncidentReport = { ...entry.report, state: "recovered" };
    this.#entries = { ...this.#entries, [code]: { dirty: true, sentAt: 0, report } };
  }

  #save(): void {
    this.#options.write(storageKey(this.#owner), JSON.stringify({ device: this.#device, entries: this.#entries }));
  }
}

const storageKey = (owner: string): string => `sync-health:${owner}`;

const isDeviceId = (value: unknown): value is string => typeof value === "string" && /^[0-9a-f-]{36}$/i.test(value);

/** Stored entries count as never sent: whether their last report arrived is not certain. */
const readEntries = (stored: unknown): IncidentEntries => {
  if (!isPlainObject(stored)) return {};
  return Object.fromEntries(
    syncIncidentCodes.flatMap((code) => {
      const report = readReport(code, stored[code]);
      return report ? [[code, { dirty: true, sentAt: 0, report }]] : [];
    }),
  );
};

const readReport = (code: SyncIncidentCode, entry: unknown): SyncIncidentReport | null => {
  const report = isPlainObject(entry) && isPlainObject(entry.report) ? entry.report : {};
  const { state, stage, category, occurrences, elapsedMs } = report;
  if (state !== "open" && state !== "recovered") return null;
  return {
    code,
    category: categories.find((known) => known === category) ?? "unknown",
    stage: syncStages.find((known) => known === stage) ?? "auth",
    state,
    occurrences: clamp(occurrences, 1, most.occurrences),
    elapsedMs: clamp(elapsedMs, 0, most.elapsedMs),
  };
};

const clamp = (value: unknown, least: number, greatest: number): number =>
  typeof value === "number" ? Math.min(greatest, Math.max(least, value)) : least;
