const firstDelayMs = 2_000;
const mostFailures = 8;

/** Waits longer after each failure in a row, with some chance in it so that devices do not return all at once. */
export class SyncBackoff {
  #failures = 0;
  #until = 0;
  readonly #now: () => number;
  readonly #random: () => number;
  readonly #maxDelay: number;

  constructor(now: () => number = Date.now, random: () => number = Math.random, maxDelay = 60_000) {
    this.#now = now;
    this.#random = random;
    this.#maxDelay = maxDelay;
  }

  ready(): boolean {
    return this.#now() >= this.#until;
  }

  /** Milliseconds until the next attempt may start. */
  remaining(): number {
    return Math.max(0, this.#until - this.#now());
  }

  success(): void {
    this.#failures = 0;
    this.#until = 0;
  }

  /** Counts a failure and answers the wait that follows from it. */
  failure(): number {
    this.#failures = Math.min(mostFailures, this.#failures + 1);
    const delay = Math.min(this.#maxDelay, firstDelayMs * 2 ** (this.#failures - 1)) * (0.75 + 0.25 * this.#random());
    this.#until = this.#now() + delay;
    return delay;
  }
}
