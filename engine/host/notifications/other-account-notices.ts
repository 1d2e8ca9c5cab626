import type { AccountSummary } from "#engine/backend/session/session-manager.ts";
import type { ConversationNotice, NoticeKind } from "#engine/notices/conversation-notice.ts";
import { isNoticeRead, isToastCurrent } from "#engine/notices/notice-rules.ts";
import { accountColor } from "#engine/shared/account-identity.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";
import type { Settings } from "#engine/store/records/settings.ts";
import { notifyListener } from "./notice-outlet.ts";

/** A toast of an account that is signed in but not on screen. */
export interface AccountNoticeItem extends ConversationNotice {
  readonly accountId: string;
  readonly accountLabel: string;
  readonly color: string;
  readonly shownAt: number;
}

export interface NoticeSound {
  readonly kind: NoticeKind;
  /** 0 to 100. */
  readonly volume: number;
}

export interface AccountServices {
  /** All accounts that are signed in on this device. */
  accounts(): Promise<readonly AccountSummary[]>;
  settings(userId: string): Promise<Settings>;
  /** Opens the notice in its account, which becomes the active one. */
  open(userId: string, notice: ConversationNotice): Promise<void>;
}

/** The toasts and sounds of all accounts but the active one. The workspaces of all accounts share it. */
export class OtherAccountNotices {
  readonly #services: AccountServices;
  readonly #items = new Map<string, AccountNoticeItem>();
  readonly #listeners = new Set<() => void>();
  readonly #soundListeners = new Set<(sound: NoticeSound) => void>();

  constructor(services: AccountServices) {
    this.#services = services;
  }

  /** The part that the interface sees. */
  readonly api = {
    /** What is to be on screen now, newest first. */
    listAccounts: (): Promise<readonly AccountNoticeItem[]> => this.#list(),
    /** Takes the toast away, and with `open` first opens its notice. */
    actOnAccount: (userId: string, noticeId: string, open: boolean): Promise<void> => this.#act(userId, noticeId, open),
    /** Tells of each new toast. Until then an empty list stays empty. */
    onAccountNotice: (listener: () => void): Unsubscribe => {
      this.#listeners.add(listener);
      return () => this.#listeners.delete(listener);
    },
    onSound: (listener: (sound: NoticeSound) => void): Unsubscribe => {
      this.#soundListeners.add(listener);
      return () => this.#soundListeners.delete(listener);
    },
  };

  async receive(userId: string, notice: ConversationNotice, volume: number): Promise<void> {
    const account = (await this.#services.accounts()).find((known) => known.userId === userId);
    const key = itemKey(userId, notice.id);
    if (!account || account.active || this.#items.has(key)) return;
    if (notice.showToast) {
      this.#items.set(key, {
        ...notice,
        accountId: userId,
        accountLabel: account.email || userId,
        color: accountColor(userId),
        shownAt: Date.now(),
      });
      for (const listener of [...this.#listeners]) notifyListener(listener, undefined);
    }
    if (notice.playSound)
      for (const listener of [...this.#soundListeners]) notifyListener(listener, { kind: notice.kind, volume });
  }

  async #list(): Promise<readonly AccountNoticeItem[]> {
    if (this.#items.size === 0) return [];
    const accounts = await this.#services.accounts();
    const others = new Set(accounts.filter(({ active }) => !active).map(({ userId }) => userId));
    for (const [key, item] of this.#items) {
      const isCurrent = others.has(item.accountId) && isToastCurrent(item, Date.now());
      if (!isCurrent || !isWanted(item, await this.#services.settings(item.accountId))) this.#items.delete(key);
    }
    // Asked for after the waits, so that a toast closed meanwhile does not come back.
    return [...this.#items.values()].sort((first, second) => second.shownAt - first.shownAt);
  }

  async #act(userId: string, noticeId: string, open: boolean): Promise<void> {
    const key = itemKey(userId, noticeId);
    const item = this.#items.get(key);
    if (item && open) await this.#services.open(userId, item);
    this.#items.delete(key);
  }
}

const itemKey = (userId: string, noticeId: string): string => JSON.stringify([userId, noticeId]);

const isWanted = (item: AccountNoticeItem, settings: Settings): boolean =>
  settings.conversationNotificationsEnabled && !isNoticeRead(item, settings.conversationReadReceipts);
