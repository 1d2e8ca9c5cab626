import type { ConversationNotice } from "#engine/notices/conversation-notice.ts";

export type NoticeListener = (notice: ConversationNotice) => void;

/** The same notice without toast and sound. */
export const silenced = (notice: ConversationNotice): ConversationNotice => ({
  ...notice,
  showToast: false,
  playSound: false,
});

/** Hands notices to the interface. While nobody listens, it keeps the last of each key, silenced, for the first who does. */
export class NoticeOutlet {
  readonly #keyOf: (notice: ConversationNotice) => string;
  readonly #listeners = new Set<NoticeListener>();
  readonly #kept = new Map<string, ConversationNotice>();

  constructor(keyOf: (notice: ConversationNotice) => string) {
    this.#keyOf = keyOf;
  }

  hand(notice: ConversationNotice): void {
    if (this.#listeners.size === 0) this.#kept.set(this.#keyOf(notice), silenced(notice));
    for (const listener of [...this.#listeners]) tell(listener, notice);
  }

  readonly listen = (listener: NoticeListener): (() => void) => {
    this.#listeners.add(listener);
    const kept = [...this.#kept.values()];
    this.#kept.clear();
    for (const notice of kept) tell(listener, notice);
    return () => this.#listeners.delete(listener);
  };
}

/** A fault of the interface must not cost the system notification, nor hold up other listeners or the next notice. */
export const tell = <News>(listener: (news: News) => void, news: News): void => {
  try {
    listener(news);
  } catch (error) {
    console.error("Notice listener failed", error);
  }
};
