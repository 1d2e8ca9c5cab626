import type { PushDriver } from "#engine/platform/notification-drivers.ts";
import { attemptAction, warnActionFailed } from "#engine/shared/attempt-action.ts";
import { followedOpenings } from "#engine/shared/followed-openings.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import type { Settings } from "#engine/store/records/settings.ts";
import type { PushRegistrations } from "./push-registrations.ts";
import { type PushedNotice, pushDataToNotice } from "./pushed-notice.ts";

export interface PushOptions {
  /** Null in a plain browser, which nothing is pushed to. */
  readonly driver: PushDriver | null;
  readonly registrations: PushRegistrations;
  /** Whose notices are wanted; null once the account is signed out. */
  userId(): Promise<string | null>;
  settings(): Promise<Settings>;
  /** Whether the backend now sends the account's notices to this phone. */
  onDelivery(on: boolean): void;
  /** A notice for any account of this phone came while the app is open. */
  onReceived(pushed: PushedNotice): void;
  /** One was tapped while this workspace is on screen. */
  onTapped(pushed: PushedNotice): void;
  /** Writes a line for whoever looks into faults. */
  diagnostic(entry: object): void;
}

const renewalEveryMs = 60_000;

/**
 * Keeps this phone registered for the notices that the backend sends to one account. The controllers of all accounts
 * share the phone's token, and each writes a row of its own.
 *
 * A registration may stop being wanted at any of its waits, so it looks anew after each.
 */
export class PushController {
  readonly #options: PushOptions;
  /** The driver once it listens; null where there is none. */
  readonly #driver: Promise<PushDriver | null>;

  /** Nothing is registered before the first `resume`, but a push that opened the app is taken in. */
  #state: "opened" | "working" | "paused" = "opened";
  /** The interface shows this workspace: it alone asks the user for anything, and opens what they tap. */
  #workspaceActive = true;
  #inForeground = true;
  #language: Language = "zh-CN";

  /** A restart does not end what the backend sends: until it has answered anew, its last answer holds. */
  #hasRecalled = false;
  #token: string | null = null;
  #isTokenRequested = false;
  #asking: Promise<void> | null = null;
  #isRenewing = false;
  #nextRenewalAt = 0;

  #refreshWanted = false;
  #refreshing: Promise<void> | null = null;

  constructor(options: PushOptions) {
    this.#options = options;
    this.#driver = this.#listen(options.driver);
  }

  /** Brings the registration up to date with account, settings and permission. Never fails: it is tried again. */
  refresh(): Promise<void> {
    this.#refreshWanted = true;
    this.#refreshing ??= this.#refreshWhileWanted();
    return this.#refreshing;
  }

  setWorkspaceActive(active: boolean): void {
    this.#workspaceActive = active;
  }

  setActive(inForeground: boolean): void {
    this.#inForeground = inForeground;
    this.#options.diagnostic({ event: "push-app-state", appActive: Number(inForeground) });
    if (inForeground) void this.refresh();
  }

  setLanguage(language: Language): void {
    this.#language = language;
    void this.refresh();
  }

  /** Ends a pause, and the wait for the first call. */
  resume(): void {
    if (this.#state === "working") return;
    this.#state = "working";
    void this.refresh();
  }

  /** The phone stays registered. */
  pause(): void {
    this.#state = "paused";
  }

  /** Ends the account's notices on this phone, and pauses. After a failure it goes on as before. */
  async signOut(): Promise<void> {
    this.#state = "paused";
    try {
      // What is being written now would outlive the removal.
      await this.#refreshing;
      const userId = (await this.#driver) && (await this.#options.userId());
      if (userId) await this.#options.registrations.remove(userId, this.#token);
      this.#token = null;
      this.#isTokenRequested = false;
    } catch (error) {
      this.resume();
      throw error;
    } finally {
      this.#options.onDelivery(false);
    }
  }

  async #listen(driver: PushDriver | null): Promise<PushDriver | null> {
    try {
      await driver?.subscribe({
        token: (token) => this.#takeToken(token),
        registrationFailed: () => {
          this.#isTokenRequested = false;
          this.#options.onDelivery(false);
        },
        received: (data) => {
          const pushed = this.#readPush(data, "push-received");
          if (pushed) this.#options.onReceived(pushed);
        },
        tapped: (data, messageId) => {
          const pushed = this.#readPush(data, "push-tapped");
          // The controllers of all accounts are told of every push.
          if (!pushed || !this.#workspaceActive || (messageId && followedOpenings.has(messageId))) return;
          if (messageId) followedOpenings.add(messageId);
          this.#options.onTapped(pushed);
        },
      });
      return driver;
    } catch (error) {
      warnActionFailed("初始化推送通知", error);
      return null;
    }
  }

  #readPush(data: unknown, event: "push-received" | "push-tapped"): PushedNotice | null {
    const pushed = pushDataToNotice(data);
    if (!pushed || this.#state === "paused") return null;
    const { kind: noticeKind } = pushed.notice;
    this.#options.diagnostic({ event, noticeKind, appActive: Number(this.#inForeground) });
    return pushed;
  }

  #takeToken(token: string): void {
    if (this.#isRenewing) return;
    this.#token = token;
    void this.refresh();
  }

  async #refreshWhileWanted(): Promise<void> {
    const driver = await this.#driver;
    while (this.#refreshWanted) {
      this.#refreshWanted = false;
      if (!driver || this.#state !== "working") continue;
      try {
        const isDelivering = await this.#register(driver);
        if (isDelivering !== null) this.#options.onDelivery(isDelivering);
      } catch (error) {
        this.#options.onDelivery(false);
        warnActionFailed("登记推送通知", error);
      }
    }
    this.#refreshing = null;
  }

  /** Whether the backend reaches the phone; null while that is still open. */
  async #register(driver: PushDriver): Promise<boolean | null> {
    const { userId: readUserId, settings: readSettings, registrations } = this.#options;
    const userId = await readUserId();
    if (!userId) return false;
    const settings = await readSettings();
    if (!settings.conversationNotificationsEnabled) {
      await registrations.remove(userId, this.#token);
      return false;
    }
    if (!(await this.#isPermitted(driver)) || !this.#isWorking()) return false;
    if (!this.#hasRecalled && registrations.isKnown(userId)) this.#options.onDelivery(true);
    this.#hasRecalled = true;
    await this.#requestToken(driver);
    const isCurrent = async (): Promise<boolean> => (await readUserId()) === userId && this.#isWorking();
    if (!this.#token || !(await isCurrent())) return null;
    const device = { token: this.#token, userId, language: this.#language, settings };
    if ((await registrations.register(device)) === "invalid") {
      await this.#renewToken(driver);
      return false;
    }
    return (await isCurrent()) || null;
  }

  #isWorking(): boolean {
    return this.#state === "working";
  }

  async #isPermitted(driver: PushDriver): Promise<boolean> {
    const permission = await driver.permission();
    const mayAsk = permission === "prompt" && this.#workspaceActive && this.#inForeground && this.#isWorking();
    if (mayAsk) this.#asking ??= this.#askPermission(driver);
    return permission === "granted";
  }

  /** Nothing waits for it: a person may leave the question unanswered, and sign out meanwhile. */
  async #askPermission(driver: PushDriver): Promise<void> {
    await attemptAction("请求推送通知权限", async () => {
      if ((await driver.requestPermission()) === "granted") void this.refresh();
    });
    this.#asking = null;
  }

  /** It comes by itself some time later, and then starts a refresh. */
  async #requestToken(driver: PushDriver): Promise<void> {
    if (this.#isTokenRequested) return;
    this.#isTokenRequested = true;
    try {
      await driver.register();
    } catch (error) {
      this.#isTokenRequested = false;
      throw error;
    }
  }

  /** The push service has given up the token that the phone still holds. */
  async #renewToken(driver: PushDriver): Promise<void> {
    const isDue = this.#workspaceActive && this.#isWorking() && Date.now() >= this.#nextRenewalAt;
    if (!driver.renewToken || !isDue) return;
    this.#nextRenewalAt = Date.now() + renewalEveryMs;
    this.#isRenewing = true;
    try {
      const token = await driver.renewToken();
      if (!token || token === this.#token) throw new Error("FCM token was not renewed");
      this.#token = token;
      // Tells the other accounts' controllers, too.
      await driver.register();
      this.#refreshWanted = true;
    } finally {
      this.#isRenewing = false;
    }
  }
}
