import { accountFailures } from "#engine/language/failures/account-failures.ts";
import type { SessionStore } from "#engine/platform/secure-store.ts";
import { createSerialQueue } from "#engine/shared/async.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import type { PlainObject } from "#engine/shared/plain-data.ts";
import type { TokenSource } from "../http/token-source.ts";
import {
  isTokenOf,
  refreshLeewayMs,
  type SessionRecord,
  sameSession,
  sessionFromTokenResponse,
  userIdOfTokenResponse,
} from "./session-record.ts";
import { type Accounts, StoredSessions } from "./stored-sessions.ts";
import { OAuthSessionRefreshError, requestNextSession, type TokenBackend } from "./token-request.ts";
import { type TokenTrace, tolerant } from "./token-trace.ts";

/** Who is signed in, as far as it is known at this moment. */
export interface SessionSnapshot {
  readonly userId: string | null;
  readonly email: string | null;
  /** What went wrong last with the session and is tried again; null when all is well. */
  readonly recoveryFailure: "storage" | "refresh" | null;
}

export interface AccountSummary {
  readonly userId: string;
  readonly email: string | null;
  readonly active: boolean;
}

/** The access tokens of one account; null once it is signed out. */
export interface AccountTokens extends TokenSource {
  accessToken(): Promise<string | null>;
}

/**
 * The accounts signed in on this device, one of them active.
 *
 * A refresh token works once, so a session that gets lost on its way signs its user out. Three rules keep it:
 * - Sessions change only in the jobs of one queue, and each job looks first at what it is about to change. So a refresh
 *   finds its account wherever a switch has put it, and leaves it alone after a sign-out or a new sign-in.
 * - An account has one refresh at a time, which all who need it share.
 * - A new session counts once the storage has confirmed it. Until then the old one stays in use, and the new one waits to
 *   be stored: its predecessor's refresh token is used up.
 *
 * No job of the queue waits for the network or for another job.
 */
export class OAuthSessionManager implements TokenSource {
  readonly #stored: StoredSessions;
  readonly #backend: TokenBackend;
  readonly #change = createSerialQueue();
  #active: SessionRecord | null = null;
  /** False until the active session is known and stored where it belongs, and again after any trouble with the storage. */
  #settled = false;
  #settling: Promise<void> | null = null;
  #recoveryFailure: SessionSnapshot["recoveryFailure"] = null;
  /** By user id. */
  readonly #refreshes = new Map<string, Promise<SessionRecord | null>>();
  /** Sessions that wait to be stored, by the refresh token that was used up for each. */
  readonly #waiting = new Map<string, SessionRecord>();

  constructor(store: SessionStore, backend: TokenBackend) {
    this.#stored = new StoredSessions(store);
    this.#backend = backend;
  }

  /** Loads the active session; after trouble with the storage it tries again. Fails when the session cannot be read. */
  async initialize(): Promise<void> {
    if (this.#settled) return;
    this.#settling ??= this.#change(() => this.#settle()).finally(() => {
      this.#settling = null;
    });
    await this.#settling.catch((error) => {
      if (!this.#active) throw error;
    });
  }

  /** Looks again whether somebody is signed in: a phone that was locked at the last look answered as if nobody were. */
  async lookAgain(): Promise<void> {
    if (!this.#active) this.#settled = false;
    await this.initialize();
  }

  /** Every request asks for it: once it is known, nobody waits while a failing storage is tried again. */
  async activeUserId(): Promise<string | null> {
    if (this.#active) void this.initialize().catch(ignore);
    else await this.initialize();
    return this.#active?.userId ?? null;
  }

  snapshot(): SessionSnapshot {
    const { userId = null, email = null } = this.#active ?? {};
    return { userId, email, recoveryFailure: this.#recoveryFailure };
  }

  /** A valid token of the active account. */
  async accessToken(): Promise<string | null> {
    const userId = await this.activeUserId();
    return userId && (await this.accountTokens(userId).accessToken());
  }

  /** A newer token of the active account than the given one. */
  async refreshAccessToken(oldToken?: string): Promise<string | null> {
    const userId = await this.activeUserId();
    return userId && (await this.accountTokens(userId).refreshAccessToken(oldToken));
  }

  accountTokens(userId: string, givenTrace?: TokenTrace): AccountTokens {
    const trace = tolerant(givenTrace);
    return {
      accessToken: async () => {
        let session = await this.#find(userId, trace);
        if (session && this.#isDue(session)) session = await this.#refresh(session, trace);
        else if (session) trace("auth_cache_hit");
        return session?.accessToken ?? null;
      },
      refreshAccessToken: async (oldToken) => {
        let session = await this.#find(userId, trace);
        // A request must never be repeated in another account's name.
        if (oldToken && !isTokenOf(userId, oldToken)) return null;
        if (session && (!oldToken || oldToken === session.accessToken)) session = await this.#refresh(session, trace);
        return session?.accessToken ?? null;
      },
    };
  }

  async accounts(): Promise<readonly AccountSummary[]> {
    await this.initialize();
    return await this.#change(async () => {
      const accounts = await this.#stored.readAccounts();
      const active = this.#active;
      if (active) accounts.set(active.userId, active);
      return Array.from(accounts.values(), ({ userId, email }) => ({
        userId,
        email,
        active: userId === active?.userId,
      }));
    });
  }

  /** Signs in with a token endpoint's response. The account that was active stays signed in beside the new one. */
  async setTokenResponse(body: PlainObject): Promise<SessionSnapshot> {
    await this.initialize().catch(ignore);
    await this.#change(async () => {
      const { clientId, now } = this.#backend;
      const previous = this.#active?.userId === userIdOfTokenResponse(body) ? this.#active : null;
      const session = sessionFromTokenResponse(body, now(), previous, clientId || null);
      if (!session || !isTokenOf(session.userId, session.accessToken)) {
        throw createError(accountFailures.tokenAnswerIncomplete);
      }
      await this.#activate(session).catch(async () => {
        // With fresh tokens in hand, nothing is lost that could still be read.
        await this.#stored.removeUnreadable();
        await this.#activate(session);
      });
    });
    return this.snapshot();
  }

  async switchAccount(userId: string): Promise<void> {
    await this.initialize().catch(ignore);
    await this.#change(async () => {
      if (this.#active?.userId === userId) return;
      const session = (await this.#stored.readAccounts()).get(userId);
      if (!session) throw createError(accountFailures.savedAccountMissing);
      await this.#activate(this.#latest(session));
    });
  }

  async forgetAccount(userId: string): Promise<void> {
    await this.initialize();
    await this.#change(async () => {
      if (this.#active?.userId === userId) throw createError(accountFailures.signOutFirst);
      await this.#changeAccounts((accounts) => accounts.delete(userId));
    });
  }

  /** Signs the active account out on this device, or only makes it one of the others there. */
  async clear({ keepAccount = false } = {}): Promise<void> {
    await this.initialize();
    await this.#change(() => this.#deactivate(keepAccount));
  }

  async #find(userId: string, trace: TokenTrace): Promise<SessionRecord | null> {
    if (!this.#settled) {
      trace("auth_init_start");
      // Should the active session be unreadable, the list of accounts may still tell.
      await this.activeUserId().catch(ignore);
      trace("auth_init_ready");
    }
    if (this.#active?.userId === userId) return this.#active;
    trace("auth_queue_start");
    return await this.#change(() => {
      trace("auth_queue_ready");
      return this.#current(userId);
    });
  }

  async #refresh(session: SessionRecord, trace: TokenTrace): Promise<SessionRecord | null> {
    const { userId } = session;
    const running = this.#refreshes.get(userId);
    trace(running ? "auth_refresh_joined" : "auth_refresh_start");
    const refresh = running ?? this.#refreshOnce(session, trace).finally(() => this.#refreshes.delete(userId));
    this.#refreshes.set(userId, refresh);
    const next = await refresh;
    trace("auth_refresh_ready");
    return next;
  }

  /** The account's next session; the old one while that can still be used; null when the account is signed out. */
  async #refreshOnce(old: SessionRecord, trace: TokenTrace): Promise<SessionRecord | null> {
    const session = await this.#find(old.userId, trace);
    if (!sameSession(session, old)) return session;
    const waiting = this.#waiting.get(old.refreshToken);
    let current: SessionRecord | null;
    try {
      const next = waiting ?? (await requestNextSession(old, this.#backend, trace));
      if (next) this.#waiting.set(old.refreshToken, next);
      else if (!this.#isExpired(old)) throw new OAuthSessionRefreshError(failureText(accountFailures.refreshRejected));
      current = await this.#replace(old, next, waiting ? "auth_commit_retry" : "auth_persist", trace);
    } catch (error) {
      return await this.#fallBack(old, error);
    }
    this.#waiting.delete(old.refreshToken);
    // A session that had to wait for long may have expired by now.
    if (waiting && current && this.#isDue(current)) return await this.#refreshOnce(current, trace);
    return current;
  }

  /** After a refresh that failed: the old session while it lasts, unless a sign-in or sign-out has come between. */
  async #fallBack(old: SessionRecord, failure: unknown): Promise<SessionRecord | null> {
    const current = await this.#change(() => this.#current(old.userId)).catch(() => old);
    if (!sameSession(current, old)) return current;
    // Trouble with the storage has been noted already.
    if (this.#settled && this.#active?.userId === old.userId) this.#recoveryFailure = "refresh";
    if (this.#isExpired(old)) throw failure;
    return old;
  }

  /** Puts a session in its predecessor's place, or removes that for null. Returns what stands there afterwards. */
  #replace(
    old: SessionRecord,
    next: SessionRecord | null,
    step: "auth_commit_retry" | "auth_persist",
    trace: TokenTrace,
  ): Promise<SessionRecord | null> {
    const replacement = this.#change(async () => {
      const current = await this.#current(old.userId);
      if (!sameSession(current, old)) return current;
      trace(`${step}_start`);
      if (current === this.#active) await (next ? this.#activate(next) : this.#deactivate());
      else if (next) await this.#changeAccounts((accounts) => accounts.set(next.userId, next));
      else await this.#changeAccounts((accounts) => accounts.delete(old.userId));
      trace(`${step}_ready`);
      return next;
    });
    return replacement.catch((cause) => {
      const failure = next
        ? "Unable to persist the refreshed OAuth session"
        : "Unable to clear an invalid OAuth session";
      throw new OAuthSessionRefreshError(failure, { cause });
    });
  }

  #isDue({ refreshToken, expiresAt }: SessionRecord): boolean {
    return this.#waiting.has(refreshToken) || expiresAt <= this.#backend.now() + refreshLeewayMs;
  }

  #isExpired({ expiresAt }: SessionRecord): boolean {
    return expiresAt <= this.#backend.now();
  }

  // What follows runs in jobs of the queue.

  /** Once the active session is known, it is the truth of this run: after trouble the storage is brought in line with it. */
  async #settle(): Promise<void> {
    await this.#noteTrouble(async () => {
      const known = this.#active && { session: this.#latest(this.#active), isInPlace: false };
      const found = known ?? (await this.#stored.findActive());
      if (!found) return;
      this.#active ??= found.session;
      if (!found.isInPlace) await this.#activate(found.session);
    });
    this.#settled = true;
    if (this.#active) await this.#stored.removeLegacyCopies(this.#active).catch(ignore);
  }

  async #current(userId: string): Promise<SessionRecord | null> {
    if (this.#active?.userId === userId) return this.#active;
    return (await this.#stored.readAccounts()).get(userId) ?? null;
  }

  async #activate(session: SessionRecord): Promise<void> {
    await this.#noteTrouble(async () => {
      await this.#changeAccounts((accounts) => {
        if (this.#active) accounts.set(this.#active.userId, this.#active);
        accounts.set(session.userId, session);
      });
      await this.#stored.writeActive(session);
    });
    this.#active = session;
  }

  async #deactivate(keepAccount = false): Promise<void> {
    await this.#noteTrouble(async () => {
      const userId = this.#active?.userId;
      if (userId && !keepAccount) await this.#changeAccounts((accounts) => accounts.delete(userId));
      await this.#stored.removeActive();
    });
    this.#active = null;
  }

  async #changeAccounts(change: (accounts: Accounts) => unknown): Promise<void> {
    const accounts = await this.#stored.readAccounts();
    change(accounts);
    for (const [userId, session] of accounts) accounts.set(userId, this.#latest(session));
    await this.#stored.writeAccounts(accounts);
  }

  #latest(session: SessionRecord): SessionRecord {
    return this.#waiting.get(session.refreshToken) ?? session;
  }

  async #noteTrouble(job: () => Promise<void>): Promise<void> {
    try {
      await job();
      this.#recoveryFailure = null;
    } catch (error) {
      this.#recoveryFailure = "storage";
      this.#settled = false;
      throw error;
    }
  }
}

const ignore = (): void => undefined;
