import { vi } from "vitest";
import { createBackend, type EmulatedBackend } from "#emulators/backend/backend-host.ts";
import { createNetwork, type InProcessNetwork } from "#emulators/network/in-process-network.ts";
import { type BackendClient, createBackendClient } from "#engine/backend/http/backend-client.ts";
import { backendAnonKey, backendBaseUrl } from "#engine/shared/build-settings.ts";
import type { RelayAccount } from "../relay/relay-connection.ts";

/**
 * The relay with people who use it, under a clock of its own: time passes only while nothing is at work, so that a test
 * runs the same on any machine and waits for nothing.
 */
export class RelayWorld {
  readonly network: InProcessNetwork;
  readonly #backend: EmulatedBackend;
  readonly #tokens = new Map<string, string>();
  #atWork = 0;

  static async open(): Promise<RelayWorld> {
    vi.useFakeTimers({
      now: Date.UTC(2026, 0, 1),
      toFake: ["Date", "performance", "setTimeout", "clearTimeout", "setInterval", "clearInterval"],
    });
    const backend = await createBackend();
    backend.auth.tokenLifeSeconds = 10 * 365 * 86_400;
    return new RelayWorld(backend);
  }

  private constructor(backend: EmulatedBackend) {
    this.#backend = backend;
    this.network = createNetwork([{ ...backend, handle: (request) => this.#handle(request) }]);
  }

  async close(): Promise<void> {
    await this.network.close();
    vi.useRealTimers();
  }

  /** A new account, and its id. */
  async addPerson(): Promise<string> {
    const person = await this.#backend.auth.accounts.create();
    this.#tokens.set(person.id, (await this.#backend.auth.openSession(person)).access_token);
    return person.id;
  }

  /** What a device needs to ask the relay. `userId` tells who is signed in there; faults of the network meet it. */
  account(userId: () => string | null): RelayAccount {
    return { userId: async () => userId(), clientOf: (id, signal) => this.#client(id, this.network.fetch, signal) };
  }

  /** The same past all faults. */
  undisturbed(userId: string): RelayAccount {
    const send: typeof fetch = (input, init) => this.#handle(new Request(input, init));
    return { userId: async () => userId, clientOf: (id, signal) => this.#client(id, send, signal) };
  }

  /** Requests that the network lost arrive after all. */
  async arriveLate(path: string): Promise<void> {
    for (const { url, method, headers, body } of this.network.faults.received({ path })) {
      await this.#handle(new Request(url, { method, headers, body }));
    }
  }

  /** Lets so much time pass. */
  async pass(milliseconds: number): Promise<void> {
    const end = Date.now() + milliseconds;
    await this.#rest();
    while (Date.now() < end) {
      // In small steps: what one of them sets off may take its time from then on.
      await vi.advanceTimersByTimeAsync(Math.min(50, end - Date.now()));
      await this.#rest();
    }
  }

  /** The phone sleeps. When it wakes, all that it waited for is due at one moment, and nothing has been asked meanwhile. */
  async sleep(milliseconds: number): Promise<void> {
    vi.advanceTimersByTime(milliseconds);
    await this.#rest();
  }

  /** Lets time pass until the work has ended, one way or the other. */
  async until<Result>(work: Promise<Result>): Promise<Result> {
    let hasEnded = false;
    void Promise.allSettled([work]).then(() => {
      hasEnded = true;
    });
    await this.#rest();
    while (!hasEnded) await this.pass(50);
    return work;
  }

  async #handle(request: Request): Promise<Response> {
    this.#atWork += 1;
    try {
      return await this.#backend.handle(request);
    } finally {
      this.#atWork -= 1;
    }
  }

  async #rest(): Promise<void> {
    for (let quiet = 0; quiet < 3; quiet = this.#atWork === 0 ? quiet + 1 : 0) {
      await new Promise((done) => setImmediate(done));
    }
  }

  #client(userId: string, send: typeof fetch, signal?: AbortSignal): BackendClient {
    return createBackendClient({
      url: backendBaseUrl,
      apiKey: backendAnonKey,
      accessToken: async () => this.#tokens.get(userId) ?? null,
      fetch: send,
      signal: signal && (() => signal),
    });
  }
}
