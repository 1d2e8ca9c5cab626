const firstDelayMs = 2_000;
const maxFailures = 8;

/** Waits longer after each failure in a row, with some chance in it so that devices do not return all at once. */
export class SyncBackoff {
  #failures = 0;
  #failedAt = 0;
  #delay = 0;
  readonly #now: () => number;
  readonly #random: () => number;
  readonly #maxDelay: number;

  constructor(now: () => number = Date.now, random: () => number = Math.random, maxDelay = 60_000) {
    this.#now = now;
    this.#random = random;
    this.#maxDelay = maxDelay;
  }

  ready(): boolean {
    return this.remaining() === 0;
  }

  /** Milliseconds until the next attempt may start. */
  remaining(): number {
    // A clock that is set back, by a day perhaps, must not add to the wait.
    return Math.max(0, this.#delay - Math.abs(this.#now() - this.#failedAt));
  }

  success(): void {
    this.#failures = 0;
    this.#delay = 0;
  }

  /** Counts a failure and returns the wait that follows from it. */
  failure(): number {
    this.#failures = Math.min(maxFailures, this.#failures + 1);
    this.#delay = Math.min(this.#maxDelay, firstDelayMs * 2 ** (this.#failures - 1)) * (0.75 + 0.25 * this.#random());
    this.#failedAt = this.#now();
    return this.#delay;
  }
}
