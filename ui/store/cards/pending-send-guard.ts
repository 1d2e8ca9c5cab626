type Cards = ReadonlyMap<string, unknown>;

/** What tells the card of a message, before the engine has said which one it is. */
export interface SentText {
  readonly canvasId: string;
  readonly parentId: string | null;
  readonly content: string;
}

/** One that has not answered yet. */
interface UnansweredSend extends SentText {
  /** The cards that were there before. */
  readonly shownBefore: Cards;
  readonly begunAt: number;
  heldBack: boolean;
}

export interface PendingSend {
  /** Its card is known. */
  answered(): void;
  /** Returns whether a card was held back that can be loaded now. */
  end(): boolean;
}

interface ListedCard {
  readonly id: string;
  readonly parentId: string | null;
  readonly userMessage: string;
  readonly createdAt?: number | undefined;
}

/** So far may a computer's clock be behind. */
const clockToleranceMs = 60_000;

/**
 * Keeps a load from showing a card before the send that made it has answered: it would stand there unselected, beside
 * the message that is still in the composer, or beside its placeholder.
 */
export class PendingSendGuard {
  readonly #sends = new Set<UnansweredSend>();

  /** Called with the cards on screen, if they are the canvas's. */
  begin({ canvasId, parentId, content }: SentText, shownBefore: Cards): PendingSend {
    const send = { canvasId, parentId, content, shownBefore, begunAt: Date.now(), heldBack: false };
    this.#sends.add(send);
    const answered = (): void => void this.#sends.delete(send);
    return {
      answered,
      end: () => {
        answered();
        return send.heldBack;
      },
    };
  }

  /** All but the new cards that such a message may have become. `shown` is null for a canvas that opens. */
  visible<Listed extends ListedCard>(
    canvasId: string,
    shown: Cards | null,
    listed: readonly Listed[],
  ): readonly Listed[] {
    const sends = [...this.#sends].filter((send) => send.canvasId === canvasId);
    if (sends.length === 0) return listed;
    return listed.filter((card) => {
      const send = sends.find((other) => !(shown ?? other.shownBefore).has(card.id) && mayHaveBecome(other, card));
      if (send) send.heldBack = true;
      return !send;
    });
  }
}

/** A computer adds to the text where it has put the files. */
const mayHaveBecome = ({ parentId, content, begunAt }: UnansweredSend, card: ListedCard): boolean =>
  card.parentId === parentId &&
  (card.createdAt ?? begunAt) > begunAt - clockToleranceMs &&
  card.userMessage.trimStart().startsWith(content.trim());
