import type { AuthService } from "#engine/backend/session/auth-service.ts";
import type { AuthResult } from "#engine/backend/session/browser-login.ts";
import { accountFailures } from "#engine/language/failures/account-failures.ts";
import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import { createSerialQueue } from "#engine/shared/async.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { prefixedError } from "#engine/shared/errors.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
import { followedOpenings } from "#engine/shared/followed-openings.ts";
import { parseUrl } from "#engine/shared/public-urls.ts";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import type { AccountOperations } from "../services/workspace-services.ts";
import type { Workspace } from "../workspace/workspace.ts";
import { requestDiscarded } from "./account-guarded-api.ts";
import type { AccountWorkspaces } from "./account-workspaces.ts";
import { validateLogin } from "./validate-login.ts";

/**
 * Who is signed in, and whose workspace is on screen: both change here alone, in jobs of one queue, and after each job
 * they are the same account, as far as the session can be read.
 */
export class QueuedAccountOperations implements AccountOperations {
  readonly #auth: AuthService;
  readonly #workspaces: AccountWorkspaces;
  readonly #accountQueue = createSerialQueue();
  readonly #noticeQueue = createSerialQueue();
  #revision = 0;

  constructor(auth: AuthService, workspaces: AccountWorkspaces) {
    this.#auth = auth;
    this.#workspaces = workspaces;
  }

  /** Rises with every switch. What was asked for at an earlier one is no longer answered. */
  get revision(): number {
    return this.#revision;
  }

  /** Whatever is asked for meanwhile waits for the first workspace. */
  start(open: () => Promise<Workspace>): Promise<void> {
    return this.#accountQueue(async () => {
      this.#workspaces.begin(await open());
      const problem = await this.#settle("start");
      if (problem) this.#auth.recordAuthResult(problem);
      await this.#workspaces.show(this.#workspaces.shown);
    });
  }

  enqueue<Result>(job: () => Promise<Result>): Promise<Result> {
    const revision = this.#revision;
    return this.#accountQueue(async () => {
      if (revision !== this.#revision) throw new Error(requestDiscarded);
      const result = await job();
      // The job may be the first to read who is signed in. Its result must not reach another account's screen.
      await this.#handOffToSessionAccount();
      return result;
    });
  }

  switchAccount(userId: string): Promise<void> {
    return this.#accountQueue(async () => {
      if ((await this.#auth.userId()) === userId) {
        await this.#handOffToSessionAccount();
        return;
      }
      const { ok, message } = await this.#runAccountOperation(async () => {
        await this.#auth.switchAccount(userId);
        // What was recorded until now is no news to the account that comes.
        this.#auth.consumeAuthResult();
        return { ok: true, message: "Switching accounts…" };
      });
      if (!ok) throw new Error(message);
    });
  }

  signOut(): Promise<void> {
    return this.enqueue(async () => {
      const { sync, push, events } = this.#workspaces.shown.services;
      await sync.pause();
      try {
        await push.signOut();
        await this.#auth.signOut();
        sendWindowEvent("mossferry:accounts-changed");
        sync.resetStatus();
      } catch (error) {
        const message = prefixedError(error, failureText(accountFailures.signOutFailed));
        events.emit("authResult", this.#auth.recordAuthResult({ ok: false, message }));
        throw new Error(message);
      } finally {
        sync.resume();
        push.resume();
      }
    });
  }

  forgetAccount(userId: string): Promise<void> {
    return this.enqueue(async () => {
      if ((await this.#auth.userId()) === userId) throw createError(accountFailures.signOutFirst);
      const workspace = await this.#workspaces.workspaceFor(userId);
      await workspace.retire(() => this.#auth.forgetAccount(userId));
      sendWindowEvent("mossferry:accounts-changed");
    });
  }

  openAccountNotice(userId: string, notice: ConversationNotice): Promise<void> {
    return this.#noticeQueue(async () => {
      const accounts = await this.#auth.accounts();
      if (!accounts.some((account) => account.userId === userId)) return;
      await this.switchAccount(userId);
      const { shown } = this.#workspaces;
      if ((await shown.owner()) === userId) await shown.openNotice(notice);
    });
  }

  /** Takes every link that opens the app for the way back from signing in. The phone may deliver one twice, also days later. */
  handleAppUrl(url: string): Promise<void> {
    return this.#accountQueue(async () => {
      const state = parseUrl(url)?.searchParams.get("state");
      if (state && followedOpenings.has(state)) return;
      const { shown } = this.#workspaces;
      const result = await this.#runAccountOperation(async () => {
        const login = await this.#auth.handleBrowserLoginCallback(url);
        if (!login.isLinkKept && state) followedOpenings.add(state);
        return login;
      }).catch((error) => ({
        ok: false,
        message: prefixedError(error, failureText(accountFailures.loginCallbackFailed)),
      }));
      // After a switch the interface starts anew, and finds what the sign-in recorded.
      if (shown !== this.#workspaces.shown) return;
      shown.services.events.emit("authResult", this.#auth.recordAuthResult(result));
    });
  }

  setAppActive(active: boolean): Promise<void> {
    return this.#accountQueue(async () => {
      await this.#auth.setAppActive(active);
      // A phone that was locked at the start of the app tells only now who is signed in.
      if (active) await this.#handOffToSessionAccount();
    });
  }

  // What follows runs in jobs of the queue.

  /**
   * Makes another account the active one. Whoever was active stays signed in beside it, and keeps getting pushes. Fails
   * only when the account's workspace cannot come on screen; then all is as before.
   */
  async #runAccountOperation(change: () => Promise<AuthResult>): Promise<AuthResult> {
    const { sync, push } = this.#workspaces.shown.services;
    try {
      push.pause();
      await sync.pause();
      const result = await change().catch((error) => ({
        ok: false,
        message: prefixedError(error, failureText(accountFailures.accountOperationFailed)),
      }));
      return result.ok ? ((await this.#settle("change")) ?? result) : result;
    } finally {
      sync.resume();
      push.resume();
    }
  }

  /** Whoever is signed in gets their own workspace on screen. Returns what stands in the way, or null. */
  async #settle(moment: "start" | "change"): Promise<AuthResult | null> {
    // Read once for both steps: somebody whom only the second one knew would be offered another account's records.
    const session = this.#auth.sessionUserId();
    if (await this.#handOffToSessionAccount(session)) return null;
    const { repo, sync } = this.#workspaces.shown.services;
    const auth = { sessionUserId: () => session, signOut: this.#auth.signOut.bind(this.#auth) };
    const problem = await validateLogin(auth, repo, moment);
    if (problem) sync.resetStatus();
    return problem;
  }

  /** True when the records on screen were another's, and have made way. */
  async #handOffToSessionAccount(session = this.#auth.sessionUserId()): Promise<boolean> {
    const [userId, owner] = await Promise.all([session.catch(() => null), this.#workspaces.shown.owner()]);
    if (!owner || !userId || owner === userId) return false;
    await this.#switchWorkspace(userId, owner);
    return true;
  }

  async #switchWorkspace(userId: string, previousUserId: string): Promise<void> {
    this.#revision += 1;
    // The interface forgets the deletions that were pending.
    void this.#workspaces.shown.services.deletions.undoAll();
    sendWindowEvent("mossferry:workspace-changing");
    try {
      await this.#workspaces.show(await this.#workspaces.workspaceFor(userId));
    } catch (error) {
      await this.#returnTo(previousUserId);
      // The interface has left the place that asked, and looks for results when it starts anew.
      this.#auth.recordAuthResult({
        ok: false,
        message: prefixedError(error, failureText(accountFailures.accountOperationFailed)),
      });
      throw error;
    } finally {
      sendWindowEvent("mossferry:workspace-ready");
    }
  }

  /** The account whose workspace is still on screen may have been signed out before; then nobody is signed in again. */
  async #returnTo(userId: string): Promise<void> {
    try {
      await this.#auth.switchAccount(userId);
    } catch {
      const options = { keepBlockedOnFailure: true, keepAccount: true };
      await attemptAction("恢复原账号", () => this.#auth.signOut(options));
    }
  }
}
