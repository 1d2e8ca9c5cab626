import { type ConversationNotice, defaultReplyBody, pickNoticeBody } from "#engine/notices/conversation-notice.ts";
import { isNoticeRead, isTurnEnd } from "#engine/notices/notice-rules.ts";
import {
  buildQuestionActivity,
  pendingQuestionsElsewhere,
  type QuestionSet,
  questionPreviewText,
} from "#engine/notices/question-activity.ts";
import type { LocalNotificationDriver, NotificationAction } from "#engine/platform/notification-drivers.ts";
import type { Overlay } from "#engine/platform/platform.ts";
import { createSerialQueue } from "#engine/shared/async.ts";
import { attemptAction } from "#engine/shared/attempt-action.ts";
import { followedOpenings } from "#engine/shared/followed-openings.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import type { Settings } from "#engine/store/records/settings.ts";
import { NoticeOutlet, silenced } from "./notice-outlet.ts";
import {
  type NotificationOptions,
  notificationChannels,
  notificationIds,
  notificationKinds,
  notificationTarget,
  systemNotification,
} from "./system-notification.ts";

export interface NotificationServices {
  /** Null in a plain browser, which shows no system notifications. */
  readonly driver: LocalNotificationDriver | null;
  readonly overlay: Overlay;
  settings(): Promise<Settings>;
  /** Whether the card is among those of this workspace. */
  acceptsNotice(nodeId: string): Promise<boolean>;
  readonly account?: NoticeAccount;
}

/** The account of the workspace, among the others that are signed in. */
export interface NoticeAccount {
  /** Null once the account is signed out. */
  userId(): Promise<string | null>;
  /** Opens a notice of any account. */
  open(userId: string, notice: ConversationNotice): Promise<void>;
  /** Shows a notice of this account while another one is on screen. */
  notify?(userId: string, notice: ConversationNotice, volume: number): Promise<void>;
}

/** Shared by the services of all accounts: the phone has one list of notifications. */
const nextNotificationId = notificationIds(Date.now());

/**
 * Decides what a notice does on this phone: whether it reaches the interface, with toast and sound or without, whether it
 * shows among another account's toasts, and whether the system shows a notification. One service for each account.
 *
 * A notice is announced once; what comes later under its id only updates it.
 */
export class NotificationService {
  readonly #services: NotificationServices;
  readonly #ready: Promise<void>;
  /** One notice at a time: an update then finds what it updates, the system notification included. */
  readonly #inTurn = createSerialQueue();

  #enabled = true;
  /** The interface shows this workspace. */
  #workspaceActive = true;
  #inForeground = true;
  /** The backend sends notices to this phone too. */
  #remoteDelivery = false;
  #english = false;

  readonly #notices = new NoticeOutlet(({ id }) => id);
  readonly #opens = new NoticeOutlet(() => "last");
  /** What the interface is to get once the workspace is active, by notice id. */
  readonly #waiting = new Map<string, ConversationNotice>();

  /** The ids of all notices taken in, each with the best preview of its reply. Only grows, so it holds no more. */
  readonly #announced = new Map<string, string | undefined>();
  /** The system notifications by notice id. */
  readonly #shown = new Map<string, ShownNotification>();
  readonly #polledQuestionIds = new Set<string>();
  #permissionRequest: Promise<void> | null = null;

  constructor(services: NotificationServices) {
    this.#services = services;
    const { driver } = services;
    this.#ready = attemptAction("初始化系统通知", async () => {
      await driver?.onAction((action) => void this.#openTapped(action));
      for (const channel of notificationChannels) await driver?.createChannel?.(channel);
    });
  }

  /** The part that the interface sees. */
  readonly api = {
    setLanguage: (language: Language): void => {
      this.#english = language === "en";
    },
    onNotice: this.#notices.subscribe,
    onOpen: this.#opens.subscribe,
    /** Notices are dismissed in the interface alone. */
    onDismiss: (): Unsubscribe => () => undefined,
  };

  /** While it is off, every notice is dropped. */
  setEnabled(enabled: boolean): void {
    this.#enabled = enabled;
  }

  setActive(inForeground: boolean): void {
    this.#inForeground = inForeground;
  }

  setRemoteDelivery(on: boolean): void {
    this.#remoteDelivery = on;
  }

  /** The interface gets what came while another account was on screen. It was announced then, and comes silently now. */
  setWorkspaceActive(active: boolean): void {
    this.#workspaceActive = active;
    if (!active) return;
    const notices = [...this.#waiting.values()];
    this.#waiting.clear();
    for (const notice of notices) void attemptAction("恢复账号通知", () => this.receive(notice));
  }

  async receive(notice: ConversationNotice): Promise<void> {
    if (!this.#enabled) return;
    await this.#inTurn(() => (this.#announced.has(notice.id) ? this.#update(notice) : this.#announce(notice)));
  }

  /** Announces the questions of agents that the interface is not there to show. Takes all sets of every poll. */
  async receivePolledQuestions(sets: readonly QuestionSet[]): Promise<void> {
    if (!this.#enabled || !this.#hasViewer()) return;
    for (const set of pendingQuestionsElsewhere(sets, null)) {
      if (this.#polledQuestionIds.has(set.id)) continue;
      if (!(this.#workspaceActive && this.#isVisible())) await this.receive(questionNotice(set));
      this.#polledQuestionIds.add(set.id);
    }
  }

  /** Shows the notice in the interface and has it opened there. */
  openRemoteNotice(notice: ConversationNotice): void {
    if (!this.#workspaceActive) return;
    this.#notices.deliver(silenced(notice));
    this.#opens.deliver(notice);
  }

  /** Asks for the permission to show notifications, if the user was not asked before and can be now. */
  preparePermission(): Promise<void> {
    this.#permissionRequest ??= attemptAction("请求通知权限", () => this.#requestPermission()).finally(() => {
      this.#permissionRequest = null;
    });
    return this.#permissionRequest;
  }

  async #requestPermission(): Promise<void> {
    const { driver } = this.#services;
    const mayAsk = (): boolean => this.#workspaceActive && this.#inForeground;
    await this.#ready;
    if (!driver || !mayAsk() || !(await this.#services.settings()).conversationNotificationsEnabled) return;
    const permission = await driver.permission();
    if (mayAsk() && permission.startsWith("prompt")) await driver.requestPermission();
  }

  async #announce(notice: ConversationNotice): Promise<void> {
    const { account } = this.#services;
    await this.#ready;
    const isPermitted = await this.#isPermitted();
    const userId = (await account?.userId()) ?? undefined;
    // Read last, because they come from memory: no time is left in which a card could be read unnoticed.
    const settings = await this.#settingsFor(notice);
    if (!settings || (account && !userId)) return;

    // Nothing waits from here until the notice is handed on, so that every decision sees the app in the same state.
    if (!this.#hasViewer()) {
      if (isTurnEnd(notice)) this.#hand(notice);
      return;
    }
    const isVisible = this.#isVisible();
    const isOn = settings.conversationNotificationsEnabled;
    const volume = settings.conversationNotificationVolume;
    const toasts = isOn && notice.showToast !== false;
    const sounds = isOn && notice.playSound !== false && settings.conversationNotificationSound && volume !== 0;

    const current = this.#remember(notice);
    const announced = { ...current, showToast: isVisible && toasts, playSound: isVisible && sounds };
    this.#hand(announced);
    if (isVisible) {
      if (!this.#workspaceActive && userId) await account?.notify?.(userId, announced, volume);
    } else if (toasts && isPermitted && !this.#isPushed(notice)) {
      const options = { id: nextNotificationId(), userId, audible: sounds };
      await attemptAction("显示系统通知", () => this.#schedule(current, options));
    }
  }

  async #update(notice: ConversationNotice): Promise<void> {
    if (!(await this.#settingsFor(notice))) return;
    const current = this.#remember(notice);
    this.#hand(silenced(current));
    await attemptAction("更新通知预览", () => this.#updateNotification(current));
  }

  async #isPermitted(): Promise<boolean> {
    try {
      return (await this.#services.driver?.permission()) === "granted";
    } catch {
      return false;
    }
  }

  /** The settings of this moment; null when the notice is no news any more, or not wanted. */
  async #settingsFor(notice: ConversationNotice): Promise<Settings | null> {
    const settings = await this.#services.settings();
    return this.#enabled && !isNoticeRead(notice, settings.conversationReadReceipts) ? settings : null;
  }

  /** The notice with the best preview of the reply that came under its id so far. */
  #remember(notice: ConversationNotice): ConversationNotice {
    if (notice.kind !== "done") {
      this.#announced.set(notice.id, undefined);
      return notice;
    }
    const body = pickNoticeBody(this.#announced.get(notice.id), notice.body) ?? defaultReplyBody(this.#english);
    this.#announced.set(notice.id, body);
    return { ...notice, body };
  }

  /** To the interface, or to where it finds the notice once it shows this workspace. */
  #hand(notice: ConversationNotice): void {
    if (this.#workspaceActive) this.#notices.deliver(notice);
    else this.#waiting.set(notice.id, silenced(notice));
  }

  /** The interface shows this workspace, or can show its notices beside another one. */
  #hasViewer(): boolean {
    return this.#workspaceActive || this.#services.account?.notify !== undefined;
  }

  #isVisible(): boolean {
    return this.#inForeground && !this.#services.overlay.covered;
  }

  /** The backend sends these by itself, and the phone shows them while the app is in the background. */
  #isPushed({ kind, conversationMode }: ConversationNotice): boolean {
    const isSent = notificationKinds[kind].isPushed && (kind !== "input" || conversationMode === "codex");
    return this.#remoteDelivery && !this.#inForeground && isSent;
  }

  async #schedule(
    notice: ConversationNotice,
    options: Omit<NotificationOptions, "english" | "isUnseen">,
  ): Promise<void> {
    const isUnseen = !this.#isVisible();
    const notification = systemNotification(notice, { ...options, isUnseen, english: this.#english });
    await this.#services.driver?.schedule(notification);
    const { id, userId } = options;
    this.#shown.set(notice.id, { id, userId, body: notification.body });
  }

  /** Puts a newer preview into the notification that is on show, without a sound. */
  async #updateNotification(notice: ConversationNotice): Promise<void> {
    const { driver, account } = this.#services;
    const shown = this.#shown.get(notice.id);
    if (!driver || !shown || !notice.body || notice.body === shown.body) return;
    if (!(await driver.deliveredIds()).includes(shown.id)) {
      this.#shown.delete(notice.id);
      return;
    }
    const userId = (await account?.userId()) ?? undefined;
    if (!(await this.#settingsFor(notice)) || userId !== shown.userId) return;
    await this.#schedule(notice, { ...shown, audible: false, isUpdate: true });
  }

  async #openTapped({ id, actionId, extra }: NotificationAction): Promise<void> {
    // The services of all accounts are told of the tap; the one on screen acts on it.
    const target = this.#workspaceActive && actionId === "tap" ? notificationTarget(extra) : null;
    const opening = `notification ${id}`;
    if (!target || followedOpenings.has(opening)) return;
    followedOpenings.add(opening);
    const { overlay, account } = this.#services;
    const { notice, userId } = target;
    if (overlay.covered) await attemptAction("关闭浮层", () => overlay.close());
    if (account && userId !== undefined) {
      await account.open(userId, notice).catch((error) => console.warn("Open notification failed", error));
    } else if (await this.#services.acceptsNotice(notice.nodeId).catch(() => false)) {
      this.openRemoteNotice(notice);
    }
  }
}

/** What is needed to replace a system notification. */
interface ShownNotification {
  readonly id: number;
  readonly userId: string | undefined;
  readonly body: string;
}

const questionNotice = (set: QuestionSet): ConversationNotice => {
  const questionPreview = questionPreviewText(set);
  return {
    id: set.id,
    nodeId: set.nodeId,
    canvasId: set.canvasId,
    kind: "input",
    conversationMode: "codex",
    originPlatform: "desktop",
    ...(questionPreview && { questionPreview }),
    questionActivity: buildQuestionActivity(set, "pending"),
  };
};
