import type { Place, ScrollMemory } from "./scroll-memory.ts";
import {
  detailScrollTolerance,
  distanceToEnd,
  hasSameSize,
  isPinnedToBottom,
  isScrollingDown,
  isScrollingUp,
  type ScrollMetrics,
} from "./scroll-metrics.ts";

/** The scroller, as far as the reading position needs it. */
export interface ReadingView {
  measure(): ScrollMetrics;
  scrollTo(offset: number): void;
  /** Takes note of what the reader has before them. What it returns tells the offset that brings it back there. */
  anchor(): () => number;
  /** The place at the top of the view. */
  place(): Place;
  offsetOf(place: Place): number;
  /** Selects on the canvas the card that the reader has scrolled to. */
  selectVisibleCard(): void;
}

/** Why a card is shown: it became the selected one, it was asked for from its top, or it was just sent. */
export type Arrival = "selected" | "top" | "sent";

/** What the view has to know of the shown card. That its text grows, it learns from its own size. */
export interface CardProgress {
  readonly isStreaming: boolean;
  readonly isSearchingMedia: boolean;
}

export type Direction = "up" | "down";

/** Calls back once the view has come to rest, unless the returned function is called first. */
export type AfterRest = (callback: () => void) => () => void;

/** Where a part of the text begins and ends: out of sight above the view, wholly inside it, or neither. */
export type PlaceInView = "above" | "inside" | "beyond";

/**
 * What the view is held to while sizes change: the growing answer, the end of one that is complete, the top of the
 * card's block, or the place at which the reader left it. Null once the view is the reader's alone: then whatever they
 * have before them stays there.
 */
type Hold = "stream" | "end" | "card" | Place | null;

/**
 * Who moves the view of one opened card. It follows a growing answer until the reader scrolls away from the end, and
 * again when they come back to it. Whatever gets its height late, be it text, formulas or pictures, moves nothing that is
 * being read.
 */
export class ReadingPosition {
  #nodeId: string;
  readonly #view: ReadingView;
  readonly #memory: ScrollMemory;
  readonly #afterRest: AfterRest;
  #progress: CardProgress;
  #hold: Hold;
  /** After the last move, whoever made it. */
  #last: ScrollMetrics;
  /** The same for the time when the card has left the screen. */
  #place: Place;
  /** What the reader had before them then. */
  #anchor: () => number;
  /** From a wheel, a finger or a key until the view has come to rest, what moves it is the reader. */
  #isReaderScrolling = false;
  #callOffRest = (): void => {};
  /** The height of the content when the reader last asked to go down; null while they do not mean to. */
  #headingFor: number | null = null;
  #touchY: number | null = null;

  constructor(
    card: { readonly id: string; readonly arrival: Arrival; readonly progress: CardProgress },
    surroundings: { readonly view: ReadingView; readonly memory: ScrollMemory; readonly afterRest: AfterRest },
  ) {
    this.#nodeId = card.id;
    this.#progress = card.progress;
    this.#view = surroundings.view;
    this.#memory = surroundings.memory;
    this.#afterRest = surroundings.afterRest;
    this.#last = this.#view.measure();
    this.#place = this.#view.place();
    this.#anchor = this.#view.anchor();

    if (card.arrival === "top") this.#memory.detach(card.id, card.progress.isStreaming);
    if (card.arrival === "sent") this.#memory.attach(card.id);
    this.#hold = this.#firstHold(card.arrival);
    this.resized();
  }

  #firstHold(arrival: Arrival): Hold {
    if (arrival === "top") return "card";
    if (arrival === "sent") return this.#holdAtEnd();
    const follows = this.#progress.isStreaming && !this.#memory.isDetached(this.#nodeId);
    return this.#memory.placeOf(this.#nodeId) ?? (follows ? "stream" : "card");
  }

  /** The last words, the sources and the formulas of an answer are set after its stream has ended. */
  #holdAtEnd(): Hold {
    return this.#progress.isStreaming ? "stream" : "end";
  }

  get nodeId(): string {
    return this.#nodeId;
  }

  /** The shown card goes on under another id. */
  renamed(nodeId: string): void {
    if (nodeId === this.#nodeId) return;
    if (this.#memory.isDetached(this.#nodeId)) this.#memory.detach(nodeId, this.#progress.isStreaming);
    this.#nodeId = nodeId;
    this.remember();
  }

  /** The content or the scroller has another size. */
  resized(): void {
    const hold = this.#hold;
    if (hold === "stream" || hold === "end") this.#moveTo(this.#view.measure().scrollHeight);
    else if (hold === "card")
      this.#moveTo(this.#view.offsetOf({ offset: 0, within: { nodeId: this.#nodeId, offset: 0 } }));
    else if (hold !== null) this.#restore(hold);
    // What the reader has just moved counts when the view tells of it: until then it would be taken back.
    else if (!this.#isReaderScrolling || this.#view.measure().scrollTop === this.#last.scrollTop) {
      const offset = this.#anchor();
      const isAway = (): boolean => Math.abs(offset - this.#view.measure().scrollTop) > detailScrollTolerance;
      // The anchor stays the same where it can, or fractions of pixels would add up.
      if (isAway()) this.#view.scrollTo(offset);
      if (isAway()) this.#anchor = this.#view.anchor();
      this.#noteMove();
    }
  }

  /** A picture has come into the text here. Who had all of it before them was not waiting at its end. */
  textArrived(place: PlaceInView): void {
    const hadAllInView = this.#last.scrollHeight <= this.#last.clientHeight;
    if (place === "inside" && this.#hold === "end" && hadAllInView) this.#hold = null;
  }

  progressed(progress: CardProgress): void {
    const before = this.#progress;
    this.#progress = progress;
    const picturesCome = progress.isSearchingMedia && !before.isSearchingMedia;
    const waitsAtEnd = isPinnedToBottom(this.#last) && !this.#memory.isDetached(this.#nodeId);
    if (this.#hold === "stream" || (picturesCome && waitsAtEnd)) this.#hold = this.#holdAtEnd();
    if (before.isStreaming && !progress.isStreaming) this.#memory.attach(this.#nodeId);
  }

  /** The reader did something that may change the content under their eyes: only a growing answer still moves it. */
  release(): void {
    if (this.#hold !== "stream") this.#hold = null;
  }

  /** The reader wants to stay where they are, also while the answer grows. */
  takeOver(): void {
    if (this.#hold === "stream") this.#memory.detach(this.#nodeId, true);
    this.#hold = null;
  }

  /** A wheel, a key or a finger asks for a move. */
  pushed(direction: Direction): void {
    this.#expectScrolling(direction);
    if (direction === "up") this.takeOver();
    else this.release();
  }

  /** The scroll bar or the middle button is held: the view may go either way, and reaching the end counts. */
  grabbed(): void {
    this.#expectScrolling("down");
    // It is held for long, and the end that counts is the one of the moment.
    this.#headingFor = Number.POSITIVE_INFINITY;
    this.takeOver();
  }

  touchStarted(y: number): void {
    this.release();
    this.#headingFor = null;
    this.#touchY = y;
  }

  /** Returns whether the finger went far enough to scroll. */
  touchMoved(y: number): boolean {
    const travel = y - (this.#touchY ?? y);
    this.#touchY = y;
    const scrolls = Math.abs(travel) > detailScrollTolerance;
    if (scrolls) this.pushed(travel < 0 ? "down" : "up");
    return scrolls;
  }

  /** Text is being selected, which must neither run away nor change the selected card. */
  textSelected(): void {
    this.turnedAway();
    this.takeOver();
  }

  /** The reader went to the composer. What its keyboard does to the view is not their scrolling. */
  turnedAway(): void {
    this.#isReaderScrolling = false;
    this.#headingFor = null;
  }

  scrolled(): void {
    const [before, now] = [this.#last, this.#view.measure()];
    this.#last = now;
    // Content that shrinks pulls the view up by itself. Nothing pushes it down, so that move counts at any size.
    if (isScrollingUp(before, now) && hasSameSize(before, now)) this.takeOver();
    if (isScrollingDown(before, now)) {
      this.release();
      if (this.#hasReachedEnd(now)) this.#followAgain();
    }
    if (this.#hold === null) this.#keepAnchor(before, now);
    this.#place = this.#view.place();
    this.remember();

    if (!this.#isReaderScrolling || now.scrollTop === before.scrollTop) return;
    this.#awaitRest();
    this.#view.selectVisibleCard();
  }

  goTo(edge: "top" | "bottom"): void {
    if (edge === "top") this.showFromStart();
    else {
      this.#hold = "end";
      this.#followAgain();
      this.resized();
    }
    this.#view.selectVisibleCard();
    this.remember();
  }

  /** To the top of the content, as for another page of earlier turns. */
  showFromStart(): void {
    this.#headingFor = null;
    this.takeOver();
    this.#moveTo(0);
  }

  /** While a place is being restored the content may still be too short for it, and the stored one is the better. */
  remember(): void {
    if (this.#hold === null || typeof this.#hold === "string") this.#memory.savePlace(this.#nodeId, this.#place);
  }

  /** Another card is shown, or none. */
  left(): void {
    this.#callOffRest();
    this.remember();
  }

  #expectScrolling(direction: Direction): void {
    this.#awaitRest();
    this.#headingFor = direction === "down" ? this.#view.measure().scrollHeight : null;
  }

  /**
   * The browser's "scrollend" would not do: it also follows a move that the growing answer made, and comes before the
   * news of the last move.
   */
  #awaitRest(): void {
    this.#callOffRest();
    this.#isReaderScrolling = true;
    this.#callOffRest = this.#afterRest(() => {
      this.#isReaderScrolling = false;
    });
  }

  /** The end that the reader aimed at: while a scroll glides there, the answer has already grown beyond it. */
  #hasReachedEnd(now: ScrollMetrics): boolean {
    const aim = this.#headingFor;
    return aim !== null && isPinnedToBottom({ ...now, scrollHeight: Math.min(aim, now.scrollHeight) });
  }

  #followAgain(): void {
    if (!this.#progress.isStreaming) return;
    this.#memory.attach(this.#nodeId);
    this.#hold = "stream";
  }

  /** Until the text has its height. Then it is being read, and a picture that comes late must not move it any more. */
  #restore(place: Place): void {
    const offset = this.#view.offsetOf(place);
    this.#moveTo(offset);
    this.#callOffRest();
    this.#callOffRest = this.#afterRest(() => {
      if (this.#hold === place && Math.abs(this.#last.scrollTop - offset) <= 1) this.#hold = null;
    });
  }

  /** The reader may have moved in the same moment in which something above them got another height. */
  #keepAnchor(before: ScrollMetrics, now: ScrollMetrics): void {
    const isPulledUp = isScrollingUp(before, now) && distanceToEnd(now) <= detailScrollTolerance;
    if (now.scrollTop === before.scrollTop || (isPulledUp && !hasSameSize(before, now))) return;
    const offset = hasSameSize(before, now) ? now.scrollTop : this.#anchor() + now.scrollTop - before.scrollTop;
    // What only grows below moves nothing here, and a move to the same place would end a scroll that still glides.
    if (Math.abs(offset - now.scrollTop) <= detailScrollTolerance) this.#anchor = this.#view.anchor();
    else this.#moveTo(offset);
  }

  #moveTo(offset: number): void {
    this.#view.scrollTo(offset);
    this.#noteMove();
    this.#anchor = this.#view.anchor();
  }

  #noteMove(): void {
    this.#last = this.#view.measure();
    this.#place = this.#view.place();
  }
}
