import type { Wait } from "#engine/shared/async.ts";

const pauseMs = 5_000;

interface SyncRequestsOptions {
  sync(): Promise<unknown>;
  now(): number;
  readonly wait: Wait;
}

/** Asks for syncs when a computer has news: one at a time, and often only when a request insists. */
export class SyncRequests {
  readonly #options: SyncRequestsOptions;
  #running: Promise<void> | null = null;
  #again = false;
  #lastAt = Number.NEGATIVE_INFINITY;

  constructor(options: SyncRequestsOptions) {
    this.#options = options;
  }

  /** With `force`, what is in the cloud now will be here after the next sync, even if one is under way. */
  request(force = false): void {
    const { sync, now } = this.#options;
    if (this.#running) {
      this.#again ||= force;
      return;
    }
    if (!force && Math.abs(now() - this.#lastAt) < pauseMs) return;
    this.#lastAt = now();
    this.#running = sync()
      .catch(() => undefined)
      .then(() => {
        this.#running = null;
        if (this.#again) {
          this.#again = false;
          this.request(true);
        }
      });
  }

  /** Resolves with the end of a sync, but does not wait for ever. */
  async settle(): Promise<void> {
    if (!this.#running) this.request(true);
    const over = new AbortController();
    await Promise.race([this.#running, this.#options.wait(pauseMs, over.signal)]);
    over.abort();
  }
}
