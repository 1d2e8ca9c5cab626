import { type ConversationNotice, pickNoticeBody } from "#engine/notices/conversation-notice.ts";
import { isTurnEnd } from "#engine/notices/notice-rules.ts";

export interface NoticeQueueSteps {
  /** Brings the account's read receipts up to date; false when that is not possible now. */
  verify(): Promise<boolean>;
  deliver(notice: ConversationNotice): Promise<void>;
}

/**
 * Holds the notices of ended turns back until it is known what was read on other devices. What cannot be delivered now
 * waits for the next call.
 */
export class NoticeQueue {
  readonly #steps: NoticeQueueSteps;
  readonly #pending = new Map<string, ConversationNotice>();
  #flushing: Promise<void> | null = null;

  constructor(steps: NoticeQueueSteps) {
    this.#steps = steps;
  }

  /** Questions and approvals go on at once. */
  async receive(notices: readonly ConversationNotice[]): Promise<void> {
    this.enqueue(notices.filter(isTurnEnd));
    for (const notice of notices) if (!isTurnEnd(notice)) await this.#steps.deliver(notice);
    await this.flush();
  }

  enqueue(notices: readonly ConversationNotice[]): void {
    for (const notice of notices) {
      const earlier = this.#pending.get(notice.id);
      const isRepeated = notice.kind === "done" && earlier?.kind === "done";
      const body = isRepeated ? pickNoticeBody(earlier.body, notice.body) : undefined;
      this.#pending.set(notice.id, body ? { ...notice, body } : notice);
    }
  }

  /** Resolves when nothing waits any more, or when the read receipts could not be verified. */
  async flush(): Promise<void> {
    if (this.#pending.size > 0) this.#flushing ??= this.#deliverPending();
    await this.#flushing;
  }

  async #deliverPending(): Promise<void> {
    try {
      while (this.#pending.size > 0) {
        // The receipts may be older than a notice that comes while they are on their way: it waits for the next pass.
        const notices = [...this.#pending.values()];
        if (!(await this.#steps.verify())) return;
        for (const notice of notices) {
          await this.#steps.deliver(notice);
          // One that came for the same turn meanwhile is still to be delivered.
          if (this.#pending.get(notice.id) === notice) this.#pending.delete(notice.id);
        }
      }
    } finally {
      // Together with the last look at the pending notices, so that none can slip in between and be left behind.
      this.#flushing = null;
    }
  }
}
