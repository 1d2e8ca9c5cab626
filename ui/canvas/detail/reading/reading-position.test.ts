/*
 * Drives a ReadingPosition with a simulated scroller and checks where the view ends up. The panel
 * holds the sizes, the offset and the stored map, gives the position a view over them, and tells
 * it of scrolls and resizes. Coming to rest is triggered by hand, so no timers are involved. Tests
 * open a card, act as its reader and then grow the content, because growth shows what the view is
 * held to. The last group checks the scroll memory directly.
 */
import { describe, expect, test } from "vitest";
import { type Arrival, type CardProgress, type PlaceInView, ReadingPosition } from "./reading-position.ts";
import { maxRememberedCards, type Place, ScrollMemory } from "./scroll-memory.ts";

const streaming: CardProgress = { isStreaming: true, isSearchingMedia: false };
const finished: CardProgress = { ...streaming, isStreaming: false };

const storageOver = (stored: Map<string, string>) => ({
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => void stored.set(key, value),
  removeItem: (key: string) => void stored.delete(key),
});

/** A scroller 500 px high that behaves as a browser's does, with a card whose block begins below earlier turns. */
class Panel {
  readonly clientHeight = 500;
  scrollHeight = 2_000;
  scrollTop = 0;
  cardOffset = 700;
  /** The view has not moved for a while. */
  rest = (): void => {};
  selections = 0;
  readonly stored = new Map<string, string>();
  memory = new ScrollMemory(storageOver(this.stored));
  #position: ReadingPosition | undefined;

  get position(): ReadingPosition {
    if (!this.#position) throw new Error("No card is open");
    return this.#position;
  }

  get isAtEnd(): boolean {
    return this.scrollTop === this.scrollHeight - this.clientHeight;
  }

  open(arrival: Arrival, progress: CardProgress): this {
    // The old position leaves first: it may store a place that the new one looks up when
    // constructed, and its calling off of the rest callback would later wipe out the new one's.
    this.#position?.left();
    this.scrollTop = 0;
    const view = {
      measure: () => ({ scrollTop: this.scrollTop, clientHeight: this.clientHeight, scrollHeight: this.scrollHeight }),
      scrollTo: (offset: number) => this.#place(offset),
      // Remembers the distance to the card's top, not the offset: at 750 with the card at 700 it
      // is 50, and once the card has moved to 1,100 the returned function gives 1,150.
      anchor: () => {
        const offset = this.scrollTop - this.cardOffset;
        return () => offset + this.cardOffset;
      },
      place: () => ({ offset: this.scrollTop, within: { nodeId: "card", offset: this.scrollTop - this.cardOffset } }),
      offsetOf: ({ offset, within }: Place) => (within ? this.cardOffset + within.offset : offset),
      selectVisibleCard: () => {
        this.selections += 1;
      },
    };
    // Holds one callback at a time, which a test runs itself by calling rest(). Calling it off
    // puts the empty function back.
    const afterRest = (callback: () => void) => {
      this.rest = callback;
      return () => {
        this.rest = () => {};
      };
    };
    const surroundings = { view, memory: this.memory, afterRest };
    this.#position = new ReadingPosition({ id: "card", arrival, progress }, surroundings);
    // The constructor has already noted its own move, so this late news of it shows no difference
    // and does not count as scrolling.
    if (this.scrollTop > 0) this.position.scrolled();
    return this;
  }

  restart(): void {
    this.memory = new ScrollMemory(storageOver(this.stored));
  }

  /**
   * Content that shrinks pulls the offset up first: at 1,500 a loss of 300 leaves 1,200, and the
   * position hears of that scroll before the resize.
   */
  grow(pixels: number): void {
    const before = this.scrollTop;
    this.scrollHeight += pixels;
    this.#place(this.scrollTop);
    if (this.scrollTop !== before) this.position.scrolled();
    this.position.resized();
    if (this.scrollTop !== before) this.position.scrolled();
  }

  /** As when earlier turns are set. */
  growAbove(pixels: number): void {
    this.cardOffset += pixels;
    this.grow(pixels);
  }

  scrollBy(pixels: number): void {
    this.#place(this.scrollTop + pixels);
    this.position.scrolled();
  }

  wheel(pixels: number): void {
    // The push comes before the move, as it is what makes the scroll that follows the reader's
    // own.
    this.position.pushed(pixels < 0 ? "up" : "down");
    this.scrollBy(pixels);
  }

  /** Whether more text takes the view along. */
  follows(): boolean {
    // Changes the panel: the content stays 100 px taller. A view that merely stood at the end now
    // falls 100 px short, so true means that it was moved.
    this.grow(100);
    return this.isAtEnd;
  }

  #place(offset: number): void {
    this.scrollTop = Math.max(0, Math.min(offset, this.scrollHeight - this.clientHeight));
  }
}

describe("opening a card", () => {
  test.each<[string, Arrival, CardProgress, number | null, number]>([
    ["running, never read: follows", "selected", streaming, null, 1_600],
    ["finished, never read: its top", "selected", finished, null, 700],
    ["finished, read before: where it was left", "selected", finished, 1_200, 1_200],
    ["running, read before: where it was left", "selected", streaming, 1_200, 1_200],
    ["from the canvas: its top, whatever is stored", "top", streaming, 1_200, 700],
    ["just sent: follows", "sent", streaming, 300, 1_600],
    ["just sent and over already: its end", "sent", finished, null, 1_600],
  ])("%s", (_, arrival, progress, storedOffset, offsetAfterGrowth) => {
    const panel = new Panel();
    if (storedOffset !== null) panel.memory.savePlace("card", { offset: storedOffset });
    panel.open(arrival, progress).grow(100);
    expect(panel.scrollTop).toBe(offsetAfterGrowth);
  });

  test("the card's top stays in view while earlier turns are still being set", () => {
    const panel = new Panel().open("selected", finished);
    panel.growAbove(400);
    expect(panel.scrollTop).toBe(1_100);
  });

  test("an offset beyond what is loaded is not lost, and is reached when the content is there", () => {
    const panel = new Panel();
    panel.memory.savePlace("card", { offset: 3_000 });
    // Opening twice makes the first position leave while it stands at 1,500, the furthest that
    // 2,000 px of content allow. It must not store that over the 3,000, since the place is still
    // being restored.
    panel.open("selected", finished).open("selected", finished);
    expect(panel.scrollTop).toBe(1_500);
    panel.grow(2_000);
    expect(panel.scrollTop).toBe(3_000);
  });

  test.each<[string, (panel: Panel) => void]>([
    ["a touch", ({ position }) => position.touchStarted(10)],
    ["a control", ({ position }) => position.release()],
    ["a move by the browser's own search", (panel) => panel.scrollBy(-50)],
  ])("%s ends the restoring", (_, act) => {
    const panel = new Panel();
    panel.memory.savePlace("card", { offset: 3_000 });
    panel.open("selected", finished);
    act(panel);
    const { scrollTop } = panel;
    panel.grow(2_000);
    expect(panel.scrollTop).toBe(scrollTop);
  });

  test("a reader who scrolls at once keeps the text before them while earlier turns are still being set", () => {
    const panel = new Panel().open("selected", finished);
    panel.wheel(50);
    panel.growAbove(400);
    expect(panel.scrollTop).toBe(1_150);
    // The next piece is set before the page hears of the next move.
    panel.cardOffset += 300;
    panel.scrollHeight += 300;
    // The reader's move goes from 1,150 to 1,050 while the card has gone from 1,100 to 1,400. Both
    // count: 1,400 plus the 50 below the card's top, minus 100, gives 1,350.
    panel.wheel(-100);
    panel.position.resized();
    expect(panel.scrollTop).toBe(1_350);
  });

  test("a place is found again in its card, before the turns above have their height", () => {
    const panel = new Panel().open("selected", finished);
    panel.wheel(200);
    const restarted = new Panel();
    restarted.memory = panel.memory;
    // The wheel left the view at 900, 200 below the card's top. The distance within the card
    // decides, so it opens at 300, and is at 900 once the card is back at 700.
    restarted.cardOffset = 100;
    expect(restarted.open("selected", finished).scrollTop).toBe(300);
    restarted.growAbove(600);
    expect(restarted.scrollTop).toBe(900);
  });
});

describe("a growing answer", () => {
  test.each<[string, (panel: Panel) => void, boolean]>([
    ["a wheel up", (panel) => panel.wheel(-10), false],
    ["a finger going down", ({ position }) => [position.touchStarted(100), position.touchMoved(101)], false],
    ["the scroll bar", ({ position }) => position.grabbed(), false],
    ["a selection", ({ position }) => position.textSelected(), false],
    ["a move up by other means", (panel) => panel.scrollBy(-200), false],
    ["Go to top", ({ position }) => position.goTo("top"), false],
    ["a wheel down", (panel) => panel.wheel(100), true],
    ["a resting finger", ({ position }) => [position.touchStarted(100), position.touchMoved(100.4)], true],
    ["a control", ({ position }) => position.release(), true],
    ["content that shrinks", (panel) => panel.grow(-300), true],
  ])("after %s", (_, act, follows) => {
    const panel = new Panel().open("selected", streaming);
    act(panel);
    expect(panel.follows()).toBe(follows);
  });

  // Each row starts at 1,000 with the end at 1,600, so 568 px leave 32. In the third row the aim
  // is the height at the push, 2,100: offset 1,600 reaches it although the end is at 1,700 by
  // then.
  test.each<[string, (panel: Panel) => void, boolean]>([
    ["to within 32 px of the end", (panel) => panel.wheel(568), true],
    ["not quite that far", (panel) => panel.wheel(567), false],
    [
      "to the end as it was when the wheel turned",
      (panel) => [panel.position.pushed("down"), panel.grow(100), panel.scrollBy(600)],
      true,
    ],
    ["without anybody asking", (panel) => panel.scrollBy(600), false],
    ["by Go to bottom", ({ position }) => position.goTo("bottom"), true],
    [
      "by the keyboard, after the reader turned to the composer",
      (panel) => [panel.wheel(10), panel.position.turnedAway(), panel.scrollBy(600)],
      false,
    ],
  ])("left, grown, and moved back down %s", (_, act, follows) => {
    const panel = new Panel().open("selected", streaming);
    panel.wheel(-500);
    panel.grow(100);
    act(panel);
    expect(panel.follows()).toBe(follows);
  });

  test("takes nothing back of a scroll that glides on while it grows", () => {
    const panel = new Panel().open("selected", streaming);
    panel.wheel(-500);
    // The view has moved on, and its news of that comes after the growth.
    panel.scrollTop -= 300;
    // The last offset the position knows is 1,000. Finding 700, it leaves the view alone, where
    // its anchor would throw the reader back by 300. The scrollBy(0) below delivers the pending
    // news and makes the second selection.
    panel.grow(100);
    expect(panel.scrollTop).toBe(700);
    panel.scrollBy(0);
    expect([panel.scrollTop, panel.selections]).toEqual([700, 2]);
  });

  test("once left it is not followed after a restart either, until its stream has ended", () => {
    const panel = new Panel().open("selected", streaming);
    panel.wheel(-500);
    panel.restart();
    expect([panel.open("selected", streaming).scrollTop, panel.follows()]).toEqual([1_000, false]);
    expect(panel.stored.get("mossferry.detailScrollDetached.card")).toBe("1");
    panel.position.progressed(finished);
    expect([...panel.stored.keys()]).not.toContain("mossferry.detailScrollDetached.card");
  });

  test("left while its message was on its way, it stays left when a computer has made a card of it", () => {
    const panel = new Panel().open("sent", streaming);
    panel.wheel(-500);
    panel.position.renamed("confirmed");
    expect([panel.follows(), panel.scrollTop]).toEqual([false, 1_000]);
    expect([panel.memory.isDetached("confirmed"), panel.memory.placeOf("confirmed")?.offset]).toEqual([true, 1_000]);
  });

  test("what is set after the end of the stream is still followed, until the reader acts", () => {
    const panel = new Panel().open("selected", streaming);
    panel.position.progressed(finished);
    expect(panel.follows()).toBe(true);
    // With the stream over, the view is held to the end, and release() lets go of that; during the
    // stream it would leave the hold as it is.
    panel.position.release();
    expect(panel.follows()).toBe(false);
  });

  // From 700, a wheel by 800 stops at the end, 1,500, and one by 400 at 1,100. A card opened from
  // its top is marked as detached, so even at the end the pictures do not take it along.
  test.each<[Arrival, number, boolean]>([
    ["selected", 800, true],
    ["selected", 400, false],
    ["top", 800, false],
  ])("a search for pictures on a finished card opened by %s and scrolled by %i px", (arrival, pixels, follows) => {
    const panel = new Panel().open(arrival, finished);
    panel.wheel(pixels);
    panel.position.progressed({ ...finished, isSearchingMedia: true });
    expect(panel.follows()).toBe(follows);
  });
});

describe("a picture that comes into a finished answer", () => {
  /** Where the view is after it, from its top, and whether it is at the end. */
  const arrive = (panel: Panel, place: PlaceInView) => {
    panel.scrollHeight += 300;
    if (place === "above") panel.cardOffset += 300;
    // Must come before resized(): it judges by the sizes last noted, those before the picture,
    // whether all of the text was in view.
    panel.position.textArrived(place);
    panel.position.resized();
    return [panel.scrollTop, panel.isAtEnd];
  };

  test.each<[string, PlaceInView, (panel: Panel) => void, readonly [number, boolean]]>([
    ["above a reader who has scrolled", "above", (panel) => panel.wheel(200), [1_200, false]],
    ["below them", "beyond", (panel) => panel.wheel(200), [900, false]],
    ["above a reader who waits at the end", "above", ({ position }) => position.goTo("bottom"), [1_800, true]],
  ])("%s moves the view only as far as the text", (_, place, act, view) => {
    const panel = new Panel().open("selected", finished);
    act(panel);
    expect(arrive(panel, place)).toEqual(view);
  });

  test("above the place where the reader had left a card moves that place", () => {
    const panel = new Panel();
    panel.memory.savePlace("card", { offset: 1_000 });
    // Running rest() ends the restoring, as the offset has been reached. Without it the saved
    // place, which names no card, would hold the view at 1,000.
    panel.open("selected", finished).rest();
    expect(arrive(panel, "above")).toEqual([1_300, false]);
  });

  // The picture makes 400 px into 700, with the end at 200. When it comes inside, the hold on the
  // end is dropped and the view stays at 0; otherwise it goes to the new end.
  test.each<[PlaceInView, readonly [number, boolean]]>([
    ["inside", [0, false]],
    ["beyond", [200, true]],
  ])("%s an answer that was all in view moves it only where it could not be seen", (place, view) => {
    const panel = new Panel();
    panel.scrollHeight = 400;
    expect(arrive(panel.open("sent", finished), place)).toEqual(view);
  });
});

test("only the reader's own scrolling selects the card in view, until it has come to rest", () => {
  const panel = new Panel().open("selected", streaming);
  panel.grow(100);
  expect(panel.selections).toBe(0);
  panel.wheel(-100);
  panel.scrollBy(-100);
  expect(panel.selections).toBe(2);
  panel.rest();
  panel.scrollBy(-100);
  expect(panel.selections).toBe(2);
});

describe("the memory", () => {
  test.each(["", "far", "-1", "Infinity"])("takes %j for no offset", (value) => {
    expect(new ScrollMemory(storageOver(new Map([["mossferry.detailScroll.a", value]]))).placeOf("a")).toBeNull();
  });

  test("keeps the cards read last", () => {
    const stored = new Map<string, string>();
    const memory = new ScrollMemory(storageOver(stored));
    memory.savePlace("read-again", { offset: 1 });
    memory.detach("oldest", true);
    memory.savePlace("oldest", { offset: 2 });
    memory.savePlace("read-again", { offset: 3, within: { nodeId: "other", offset: -4.5 } });
    // Saving "read-again" a second time left "oldest" first in line. These 499 cards make 501 with
    // the two already there, so just that one is dropped.
    for (let card = 1; card < maxRememberedCards; card += 1) memory.savePlace(`card-${card}`, { offset: card });
    const place = { offset: 3, within: { nodeId: "other", offset: -4.5 } };
    expect([memory.placeOf("read-again"), memory.placeOf("oldest")]).toEqual([place, null]);
    // That is 500 offsets, one entry for the place within another card's block, and the list of
    // ids. The detachment stored for the dropped card went with its offset.
    expect(stored.size).toBe(maxRememberedCards + 2);
  });
});
