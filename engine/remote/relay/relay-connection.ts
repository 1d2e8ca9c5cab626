import type { BackendClient, BackendQuery, BackendResult } from "#engine/backend/http/backend-client.ts";
import { isInterruption, isUnanswered } from "#engine/backend/http/unanswered.ts";
import { remoteFailures } from "#engine/language/failures/remote-failures.ts";
import { anySignal, requireValue, type Wait, wait, withTimeout } from "#engine/shared/async.ts";
import { AccountChangedError } from "#engine/shared/errors.ts";
import { failureText } from "#engine/shared/failures.ts";
import { accountChanged, RemoteAgentConnectionError, relayRefusal } from "./relay-errors.ts";

export interface RelayAccount {
  /** Who is signed in; null for nobody. */
  userId(): Promise<string | null>;
  /** Its requests are this user's, even once another one is signed in, and end with the signal. */
  clientOf(userId: string, signal?: AbortSignal): BackendClient;
}

export interface RelayRequest {
  /** What it is for, as a failure names it. */
  readonly operation?: string;
  /** Only for what may happen twice. */
  readonly retry?: boolean;
  /** Ends the request and its repetitions. */
  readonly signal?: AbortSignal | undefined;
}

const attemptLimitMs = 10_000;
const retryAfterMs = [250, 750] as const;

/** The road to the relay: whatever is asked there, is asked for the user who is signed in from beginning to end. */
export class RelayConnection {
  readonly wait: Wait;
  readonly #account: RelayAccount;

  constructor(account: RelayAccount, sleep: Wait = wait) {
    this.#account = account;
    this.wait = sleep;
  }

  userId(): Promise<string | null> {
    return this.#account.userId();
  }

  async requireUser(userId: string, message = accountChanged): Promise<void> {
    if ((await this.userId()) !== userId) throw new AccountChangedError(message);
  }

  clientOf(userId: string, signal?: AbortSignal): BackendClient {
    return this.#account.clientOf(userId, signal);
  }

  /** Resolves with the backend's answer, also when that is a refusal. */
  async request<Data>(
    query: (client: BackendClient) => BackendQuery<Data>,
    { operation = "read status", retry = true, signal }: RelayRequest = {},
  ): Promise<BackendResult<Data>> {
    const userId = requireValue(await this.userId(), "Sign in to Mossferry");
    const client = this.clientOf(userId);
    const attempt = (limit: AbortSignal) => query(client).abortSignal(anySignal(limit, signal));
    const pauses = retry ? [...retryAfterMs] : [];
    for (;;) {
      await this.requireUser(userId);
      const outcome = await withTimeout(async (limit) => await attempt(limit), attemptLimitMs).catch(interruptionOf);
      signal?.throwIfAborted();
      await this.requireUser(userId);
      if ("status" in outcome && !isUnanswered(outcome)) return outcome;
      const pause = pauses.shift();
      if (pause === undefined) throw new RemoteAgentConnectionError(operation, outcome.error);
      await this.wait(pause, signal);
    }
  }

  /** Calls one of the relay's functions. */
  async call(
    rpc: string,
    values: Readonly<Record<string, unknown>>,
    { refusal = relayRefusal, ...request }: RelayRequest & { readonly refusal?: (message: string) => Error } = {},
  ): Promise<unknown> {
    requireValue(await this.userId(), failureText(remoteFailures.signIn));
    const { data, error } = await this.request((client) => client.rpc(rpc, values), {
      operation: rpc,
      retry: false,
      ...request,
    });
    if (error) throw refusal(error.message);
    return data;
  }
}

const interruptionOf = (error: unknown): { readonly error: unknown } => {
  if (!isInterruption(error)) throw error;
  return { error };
};
