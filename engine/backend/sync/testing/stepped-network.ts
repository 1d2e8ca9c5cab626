import { untilAborted, type Wait } from "#engine/shared/async.ts";

/**
 * A network in which nothing travels by itself. Each request arrives, and each answer comes back, when a step picks it by
 * chance: the same numbers give the same order on any machine under any load.
 */
export class SteppedNetwork {
  readonly #send: typeof fetch;
  readonly #random: () => number;
  readonly #underWay: (() => Promise<void>)[] = [];

  constructor(send: typeof fetch, random: () => number) {
    this.#send = send;
    this.#random = random;
  }

  /** A request that is called off still arrives. */
  readonly fetch: typeof fetch = (input, init) => {
    const { promise, resolve } = Promise.withResolvers<Response>();
    this.#underWay.push(async () => {
      const answer = this.#send(input, { ...init, signal: null });
      await Promise.allSettled([answer]);
      await restOfWork();
      this.#underWay.push(async () => resolve(answer));
    });
    return untilAborted(promise, init?.signal);
  };

  /** A pause between requests ends when a step picks it, however long it is. */
  readonly wait: Wait = (_, signal) => {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#underWay.push(async () => resolve());
    return untilAborted(promise, signal);
  };

  /** Moves one request or answer. What an answer sets off is still at work when this resolves. */
  async step(): Promise<void> {
    await restOfWork();
    const [move] = this.#underWay.splice(Math.floor(this.#random() * this.#underWay.length), 1);
    await move?.();
  }

  /** Goes on step by step until the work has ended. */
  async carry<Result>(work: Promise<Result>): Promise<Result> {
    let hasEnded = false;
    void Promise.allSettled([work]).then(() => {
      hasEnded = true;
    });
    while (!hasEnded) await this.step();
    return work;
  }

  async drain(): Promise<void> {
    do {
      await this.step();
      await restOfWork();
    } while (this.#underWay.length > 0);
  }
}

/** Resolves when all has run that waits for nothing but promises. */
export const restOfWork = (): Promise<void> => new Promise((done) => setImmediate(done));
