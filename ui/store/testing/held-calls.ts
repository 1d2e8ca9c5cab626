import { vi } from "vitest";

/** A call of `api` that goes on only when the test says so. */
export interface HeldCall {
  /** Such as "node.tree". */
  readonly name: string;
  /** Whether the engine has been given the call. */
  readonly started: boolean;
  /** The engine does its work now; the answer stays held, and grows old. */
  start(): Promise<void>;
  /** Hands the answer over, after the work if that is still to be done. */
  answer(): Promise<void>;
  fail(reason: string | Error): Promise<void>;
}

type Namespace = Readonly<Record<string, (...values: never[]) => Promise<unknown>>>;

/** Lets everything happen that waits for neither the clock nor the test. Needs the fake clock. */
export const settle = async (): Promise<void> => void (await vi.advanceTimersByTimeAsync(0));

export class HeldCalls {
  /** Oldest first. */
  waiting: readonly HeldCall[] = [];
  #holds: (name: string) => boolean = () => false;

  /** From now on these calls are held, or all when none is named. */
  hold(...names: readonly string[]): void {
    this.#holds = (name) => names.length === 0 || names.includes(name);
  }

  /** Answers what waits, oldest first, and holds nothing any more. */
  async release(): Promise<void> {
    this.#holds = () => false;
    for (const call of this.waiting) await call.answer();
    await settle();
  }

  /** The oldest waiting call of this name, or with -1 the newest. */
  find(name: string, at = 0): HeldCall {
    const call = this.waiting.filter((held) => held.name === name).at(at);
    if (!call) throw new Error(`No call of ${name} waits`);
    return call;
  }

  wrap<Calls extends Namespace>(namespace: string, calls: Calls): Calls {
    const wrapped = Object.entries(calls).map(([member, call]) => [
      member,
      (...values: never[]) => this.#call(`${namespace}.${member}`, () => call(...values)),
    ]);
    return Object.fromEntries(wrapped);
  }

  #call(name: string, work: () => Promise<unknown>): Promise<unknown> {
    if (!this.#holds(name)) return work();
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    let outcome: Promise<unknown> | null = null;
    const end = (tell: () => void): Promise<void> => {
      this.waiting = this.waiting.filter((held) => held !== call);
      tell();
      return settle();
    };
    const call: HeldCall = {
      name,
      get started() {
        return outcome !== null;
      },
      start: () => {
        outcome ??= work();
        outcome.catch(() => undefined);
        return settle();
      },
      answer: () => end(() => resolve(outcome ?? work())),
      fail: (reason) => end(() => reject(typeof reason === "string" ? new Error(reason) : reason)),
    };
    this.waiting = [...this.waiting, call];
    return promise;
  }
}
