import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";
import type { Unsubscribe } from "#engine/shared/unsubscribe.ts";

export type NoticeListener = (notice: ConversationNotice) => void;

/** The same notice without toast and sound. */
export const silenced = (notice: ConversationNotice): ConversationNotice => ({
  ...notice,
  showToast: false,
  playSound: false,
});

/** Hands notices to the interface. While nobody subscribes, it keeps the last of each key, silenced, for the first who does. */
export class NoticeOutlet {
  readonly #keyOf: (notice: ConversationNotice) => string;
  readonly #listeners = new Set<NoticeListener>();
  readonly #kept = new Map<string, ConversationNotice>();

  constructor(keyOf: (notice: ConversationNotice) => string) {
    this.#keyOf = keyOf;
  }

  deliver(notice: ConversationNotice): void {
    if (this.#listeners.size === 0) this.#kept.set(this.#keyOf(notice), silenced(notice));
    for (const listener of [...this.#listeners]) notifyListener(listener, notice);
  }

  readonly subscribe = (listener: NoticeListener): Unsubscribe => {
    this.#listeners.add(listener);
    const kept = [...this.#kept.values()];
    this.#kept.clear();
    for (const notice of kept) notifyListener(listener, notice);
    return () => this.#listeners.delete(listener);
  };
}

/** A fault of the interface must not cost the system notification, nor hold up other listeners or the next notice. */
export const notifyListener = <News>(listener: (news: News) => void, news: News): void => {
  try {
    listener(news);
  } catch (error) {
    console.error("Notice listener failed", error);
  }
};
