import type { WorkspaceRepository } from "#engine/store/repository/workspace-repository.ts";
import type { BackendClient } from "../http/backend-client.ts";
import type { SyncAccount, SyncSession } from "./sync-session.ts";

export interface ConnectedSession extends SyncSession {
  /** Aborts when sync is paused. */
  readonly signal: AbortSignal;
}

/**
 * The way to the cloud from one pause to the next. Once closed it never sends again: work that was begun before a pause
 * cannot go on after it, when another account may be signed in.
 */
export class SyncConnection {
  readonly #account: SyncAccount;
  readonly #repo: WorkspaceRepository;
  readonly #client: BackendClient;
  readonly #requests = new AbortController();

  constructor(account: SyncAccount, repo: WorkspaceRepository) {
    this.#account = account;
    this.#repo = repo;
    this.#client = account.createSyncClient(() => this.#requests.signal);
  }

  get isClosed(): boolean {
    return this.#requests.signal.aborted;
  }

  close(): void {
    this.#requests.abort();
  }

  /** Null when closed, or when the workspace serves no account or another than the one asked for. */
  async openSession(wantedUserId?: string): Promise<ConnectedSession | null> {
    const userId = await this.#account.userId();
    if (this.isClosed || !userId || (wantedUserId !== undefined && userId !== wantedUserId)) return null;
    return {
      client: this.#client,
      repo: this.#repo,
      userId,
      signal: this.#requests.signal,
      isCurrent: async () => (await this.#account.userId()) === userId && !this.isClosed,
    };
  }
}
