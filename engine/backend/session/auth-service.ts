import { accountFailures } from "#engine/language/failures/account-failures.ts";
import type { Platform } from "#engine/platform/platform.ts";
import { retryingSecureStore, type SessionStore, withRetry } from "#engine/platform/secure-store.ts";
import { requireValue } from "#engine/shared/async.ts";
import { attemptAction, warnActionFailed } from "#engine/shared/attempt-action.ts";
import { messageOf } from "#engine/shared/errors.ts";
import { type Failure, failureText } from "#engine/shared/failures.ts";
import { checkClientAccess } from "../access/client-access.ts";
import type { BackendClient } from "../http/backend-client.ts";
import { type BackendConnection, connectToBackend } from "./backend-connection.ts";
import { type AuthResult, BrowserLogin, type BrowserLoginRequest } from "./browser-login.ts";
import { probeLogoutDurability } from "./logout-probe.ts";
import { type AccountSummary, type AccountTokens, OAuthSessionManager } from "./session-manager.ts";
import type { TokenTrace } from "./token-trace.ts";

export interface AuthStatus {
  readonly loggedIn: boolean;
  readonly email: string | null;
  /** The session could not be read or stored, which is being tried again. */
  readonly sessionRecoveryPending: boolean;
  /** Only while something is wrong with the session. */
  readonly sessionRecoveryFailure?: "storage" | "refresh";
  /** The user went to the browser to sign in and has not come back yet. */
  readonly loginPending: boolean;
  readonly browserLoginAvailable: boolean;
  readonly localDataBindingConfirmationRequired: false;
}

export interface SignOutOptions {
  /** Even if it fails, nobody counts as signed in. */
  readonly keepBlockedOnFailure?: boolean;
  /** The account stays signed in on this device, as one of those that are not active. */
  readonly keepAccount?: boolean;
}

export interface AuthServiceOptions {
  /** The fetch below all others. */
  readonly fetch?: typeof fetch;
  /** The clock in milliseconds. */
  readonly now?: () => number;
  readonly checkAccess?: () => Promise<void>;
}

/** The accounts signed in on this device and their ways to the hosted backend: one service for all workspaces. */
export class AuthService {
  /** Sends each request as the account that is active at that moment. */
  readonly client: BackendClient;
  readonly #backend: BackendConnection;
  readonly #secureStore: SessionStore;
  readonly #sessions: OAuthSessionManager;
  readonly #browserLogin: BrowserLogin;
  readonly #checkAccess: () => Promise<void>;
  readonly #activeTokens: AccountTokens = {
    accessToken: async () => (this.#isClosed ? null : await this.#sessions.accessToken()),
    refreshAccessToken: async (oldToken) => (this.#isClosed ? null : await this.#sessions.refreshAccessToken(oldToken)),
  };
  /** From the start of a sign-out until somebody signs in or switches to another account. */
  #sessionBlocked = false;
  #lastAuthResult: AuthResult | null = null;

  /** Starts the service. It always comes up: whatever is wrong waits as a result for the interface. */
  static async create(platform: Platform, options: AuthServiceOptions = {}): Promise<AuthService> {
    const service = new AuthService(platform, options);
    await service.#start();
    return service;
  }

  private constructor(platform: Platform, options: AuthServiceOptions) {
    const { fetch: send, now = Date.now, checkAccess = checkClientAccess } = options;
    this.#backend = connectToBackend(platform, now, send);
    this.#secureStore = platform.secureStore;
    this.#checkAccess = checkAccess;
    const { tokenBackend, configurationError } = this.#backend;
    const store = retryingSecureStore(platform.secureStore);
    this.#sessions = new OAuthSessionManager(store, tokenBackend);
    this.#browserLogin = new BrowserLogin({
      store,
      configurationError,
      backend: tokenBackend,
      native: platform.native,
      signIn: (tokens) => this.#sessions.setTokenResponse(tokens),
    });
    this.client = this.#backend.openClient(this.#activeTokens);
  }

  async #start(): Promise<void> {
    const { configurationError } = this.#backend;
    if (configurationError) {
      this.#recordFailure(accountFailures.configurationUnfit, configurationError, accountFailures.localDataUsable);
      return;
    }
    await this.#browserLogin.loadPendingLogin().catch((error) => {
      this.#recordFailure(accountFailures.loginStateUnreadable, messageOf(error), accountFailures.willRetry);
    });
    await this.#sessions.initialize().catch((error) => {
      this.#recordFailure(
        accountFailures.sessionNotRestored,
        messageOf(error),
        accountFailures.credentialsKeptAndRetried,
      );
    });
    // Left by earlier versions of the app.
    await attemptAction("清除旧版密码找回状态", () => this.#secureStore.removeItem("auth_password_recovery_state"));
  }

  /** Asked every second or two: it reads the storage only while the session is not settled. */
  async status(): Promise<AuthStatus> {
    await this.#checkAccess();
    const login = {
      loginPending: await this.#browserLogin.isPending(),
      browserLoginAvailable: this.#browserLogin.isAvailable,
      localDataBindingConfirmationRequired: false,
    } as const;
    if (this.#isClosed) return { loggedIn: false, email: null, sessionRecoveryPending: false, ...login };
    await this.#sessions.initialize().catch(() => undefined);
    const { userId, email, recoveryFailure } = this.#sessions.snapshot();
    return {
      loggedIn: userId !== null,
      email,
      sessionRecoveryPending: recoveryFailure === "storage",
      ...(recoveryFailure && { sessionRecoveryFailure: recoveryFailure }),
      ...login,
    };
  }

  /** Fails when the session cannot be read. */
  async sessionUserId(): Promise<string | null> {
    if (this.#isClosed) return null;
    const userId = await this.#sessions.activeUserId();
    return this.#isClosed ? null : userId;
  }

  userId(): Promise<string | null> {
    return this.sessionUserId().catch(() => null);
  }

  async accessToken(): Promise<string> {
    return requireToken(await withRetry(() => this.#activeTokens.accessToken()));
  }

  /** The token of any account signed in here, active or not. */
  async accountAccessToken(userId: string, trace?: TokenTrace): Promise<string> {
    return requireToken(await withRetry(() => this.#tokensOf(() => userId, trace).accessToken()));
  }

  /**
   * A client whose requests also obey the signal that is handed out when each begins. It acts for the given account,
   * asked for anew each time, or for the active one.
   */
  createSyncClient(signal: () => AbortSignal, userId?: () => Promise<string | null> | string | null): BackendClient {
    return this.#backend.openClient(userId ? this.#tokensOf(userId) : this.#activeTokens, signal);
  }

  /** A client that acts for one account alone, active or not. Its requests also end with the signal. */
  clientOf(userId: string, signal?: AbortSignal): BackendClient {
    return this.#backend.openClient(
      this.#tokensOf(() => userId),
      signal && (() => signal),
    );
  }

  /** None of them is active while nobody counts as signed in, although a session may still be stored. */
  async accounts(): Promise<readonly AccountSummary[]> {
    const accounts = await this.#sessions.accounts();
    return this.#isClosed ? accounts.map((account) => ({ ...account, active: false })) : accounts;
  }

  async switchAccount(userId: string): Promise<void> {
    await this.#browserLogin.clearPendingLogin();
    await this.#sessions.switchAccount(userId);
    this.#sessionBlocked = false;
  }

  forgetAccount(userId: string): Promise<void> {
    return this.#sessions.forgetAccount(userId);
  }

  /** Signs the active account out. After a failure it is signed in as before. */
  async signOut({ keepBlockedOnFailure = false, keepAccount = false }: SignOutOptions = {}): Promise<void> {
    this.#sessionBlocked = true;
    try {
      await this.#browserLogin.clearPendingLogin();
      await probeLogoutDurability(this.#secureStore);
      await this.#sessions.clear({ keepAccount });
    } catch (error) {
      this.#sessionBlocked = keepBlockedOnFailure;
      throw error;
    }
  }

  beginBrowserLogin(request?: BrowserLoginRequest): Promise<AuthResult> {
    return this.#browserLogin.begin(request);
  }

  async handleBrowserLoginCallback(url: string): Promise<AuthResult> {
    const result = await this.#browserLogin.complete(url);
    if (result.ok) this.#sessionBlocked = false;
    // What the start has recorded of an unfit build says more.
    return this.#backend.configurationError ? result : this.recordAuthResult(result);
  }

  recordAuthResult(result: AuthResult): AuthResult {
    this.#lastAuthResult = { ok: result.ok, message: result.message };
    return result;
  }

  /** The last result, once. */
  consumeAuthResult(): AuthResult | null {
    const result = this.#lastAuthResult;
    this.#lastAuthResult = null;
    return result;
  }

  /** Looks after the session when the app comes to the foreground. Never fails. */
  async setAppActive(isActive: boolean): Promise<void> {
    if (!isActive || this.#isClosed) return;
    await this.#sessions.lookAgain().catch((error) => warnActionFailed("应用回到前台时恢复 OAuth 会话", error));
  }

  get #isClosed(): boolean {
    return this.#sessionBlocked || this.#backend.configurationError !== null;
  }

  #tokensOf(userId: () => Promise<string | null> | string | null, trace?: TokenTrace): AccountTokens {
    const find = async (): Promise<AccountTokens | null> => {
      const id = this.#backend.configurationError ? null : await userId();
      return id ? this.#sessions.accountTokens(id, trace) : null;
    };
    return {
      accessToken: async () => (await (await find())?.accessToken()) ?? null,
      refreshAccessToken: async (oldToken) => (await (await find())?.refreshAccessToken(oldToken)) ?? null,
    };
  }

  #recordFailure(failure: Failure, reason: string, outlook: Failure): void {
    this.recordAuthResult({ ok: false, message: `${failureText(failure)}：${reason}；${failureText(outlook)}` });
  }
}

const requireToken = (token: string | null): string =>
  requireValue(token?.trim(), failureText(accountFailures.signInForBuiltInModels));
