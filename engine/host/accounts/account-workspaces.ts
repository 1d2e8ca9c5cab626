import type { AuthService } from "#engine/backend/session/auth-service.ts";
import { requireValue } from "#engine/shared/async.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { pageStorage } from "#engine/shared/page-storage.ts";
import { lastAccountKey } from "#engine/store/storage/account-storage.ts";
import { setThemePreference } from "#engine/theme/theme.ts";
import type { Workspace } from "../workspace/workspace.ts";

/** The workspaces of all accounts that are signed in on this device: one on screen, the others in the background. */
export class AccountWorkspaces {
  readonly #auth: AuthService;
  readonly #open: (userId: string) => Promise<Workspace>;
  readonly #opened = new Set<Workspace>();
  /** By user id. */
  readonly #opening = new Map<string, Promise<Workspace>>();
  #shown: Workspace | null = null;
  #isAppActive = true;
  #refreshing: Promise<void> | null = null;

  /** `open` returns a workspace that works in the background. */
  constructor(auth: AuthService, open: (userId: string) => Promise<Workspace>) {
    this.#auth = auth;
    this.#open = open;
  }

  get shown(): Workspace {
    return requireValue(this.#shown, "No workspace is open yet");
  }

  /** Takes in the workspace that the app starts with. `show` then puts it to work. */
  begin(first: Workspace): void {
    this.#opened.add(first);
    this.#shown = first;
  }

  /** The account's workspace, which is opened when needed. */
  async workspaceFor(userId: string): Promise<Workspace> {
    for (const workspace of this.#opened) {
      if ((await workspace.owner()) === userId) return workspace;
    }
    const opening = this.#opening.get(userId) ?? this.#openOther(userId);
    this.#opening.set(userId, opening);
    return opening;
  }

  /** Puts a workspace on screen. The one that was there goes on in the background. */
  async show(next: Workspace): Promise<void> {
    const { repo, sync } = next.services;
    const [{ theme }, owner] = await Promise.all([repo.getSettings(), next.owner()]);
    const previous = this.#shown;
    this.#shown = next;
    next.resume();
    if (previous !== next) {
      previous?.background();
      void sync.syncNow(true);
    }
    setThemePreference(theme);
    if (owner) pageStorage.setItem(lastAccountKey, owner);
  }

  setAppActive(active: boolean): void {
    this.#isAppActive = active;
    for (const workspace of this.#opened) workspace.setAppActive(active);
  }

  /** Puts the workspace of every account that is signed in to work, and pauses the others. */
  refreshBackgroundAccounts(): Promise<void> {
    this.#refreshing ??= this.#refresh().finally(() => {
      this.#refreshing = null;
    });
    return this.#refreshing;
  }

  async #refresh(): Promise<void> {
    // What is on screen may still become any account's. Opened for another one, the same records would be written twice.
    if ((await this.shown.owner()) === null) return;
    for (const { userId } of await this.#auth.accounts()) {
      await attemptAction("后台账号同步初始化", () => this.workspaceFor(userId));
    }
    for (const workspace of this.#opened) {
      const userId = await workspace.services.account.userId();
      // Signed out or not, what is on screen is ready for its account to sign in again.
      if (workspace === this.#shown) continue;
      if (userId) workspace.background();
      else await workspace.pause();
    }
  }

  async #openOther(userId: string): Promise<Workspace> {
    try {
      const workspace = await this.#open(userId);
      workspace.setAppActive(this.#isAppActive);
      this.#opened.add(workspace);
      return workspace;
    } finally {
      this.#opening.delete(userId);
    }
  }
}
