import { wait } from "#engine/shared/async.ts";
import type { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import type { BackendClient, Row } from "../http/backend-client.ts";
import type { SyncAccount, SyncSession } from "./sync-session.ts";
import type { PullSession } from "./transfer/pull.ts";

export interface ConnectedSession extends SyncSession, PullSession {}

export interface SyncConnectionOptions extends Partial<Pick<PullSession, "wait" | "cardsPerRequest">> {
  readonly account: SyncAccount;
  readonly repo: WorkspaceRepository;
}

/**
 * The way to the cloud from one pause to the next. Once closed it never sends again: work that was begun before a pause
 * cannot go on after it, when another account may be signed in.
 */
export class SyncConnection {
  readonly #options: SyncConnectionOptions;
  readonly #client: BackendClient;
  readonly #requests = new AbortController();
  readonly #arrivedCards = new Map<string, Row>();

  constructor(options: SyncConnectionOptions) {
    this.#options = options;
    this.#client = options.account.createSyncClient(() => this.#requests.signal);
  }

  get isClosed(): boolean {
    return this.#requests.signal.aborted;
  }

  close(): void {
    this.#requests.abort();
    this.#arrivedCards.clear();
  }

  /** Null when closed, or when the workspace serves no account or another than the one asked for. */
  async openSession(wantedUserId?: string): Promise<ConnectedSession | null> {
    const { account, repo, wait: sleep = wait, cardsPerRequest = 100 } = this.#options;
    const userId = await account.userId();
    if (this.isClosed || !userId || (wantedUserId !== undefined && userId !== wantedUserId)) return null;
    return {
      client: this.#client,
      repo,
      userId,
      signal: this.#requests.signal,
      wait: sleep,
      cardsPerRequest,
      arrivedCards: this.#arrivedCards,
      isCurrent: async () => (await account.userId()) === userId && !this.isClosed,
    };
  }
}
