/*
 * Tests the board without a page: cards go into the app's store, a Board takes them from there,
 * and its own state or its camera is compared. Timers, frames, storage, window and document are
 * replaced before each test, so time passes only when a test advances it. The helpers play the
 * page's part by reporting the board's size and the heights of mounted cards. The services that
 * move or remember the view are attached by the tests that need them, and are ended before the
 * replacements are taken back.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { type Card, initialAppState, type PendingNodeDelete } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { Board } from "./board.ts";
import { fitOnFirstShow, keepCardsInSight, serveFocusRequests, viewOfAllCards } from "./view/fits.ts";
import { revealLostCards } from "./view/reveal.ts";
import { readStoredViewport, rememberViewport } from "./view/viewport-memory.ts";
import type { Viewport } from "./view-geometry.ts";

/**
 * Many expected numbers rest on this size, whose middle is at 195, 422.
 */
const phone = { width: 390, height: 844 };
const home: Viewport = { x: 0, y: 0, zoom: 1 };
/**
 * What the replaced document tells of the guide. Null means that no guide is on the page.
 */
let guideStage: string | null;

beforeEach(() => {
  const items = new Map<string, string>();
  vi.useFakeTimers();
  // A frame is a timer of 16 ms, so advancing the timers also carries animations on, and a frame
  // still due shows in the timer count.
  vi.stubGlobal("requestAnimationFrame", (run: FrameRequestCallback) => setTimeout(() => run(performance.now()), 16));
  // Read after the fake timers are in place, so that this is the fake clearTimeout, which knows
  // the ids handed out above.
  vi.stubGlobal("cancelAnimationFrame", clearTimeout);
  vi.stubGlobal("localStorage", { getItem: items.get.bind(items), setItem: items.set.bind(items) });
  vi.stubGlobal("matchMedia", () => ({ matches: false }));
  vi.stubGlobal("window", new EventTarget());
  guideStage = null;
  // Answers any selector alike, and reads the stage at the time of the call, so a test can change
  // it midway.
  const querySelector = () => guideStage && { dataset: { guideStage } };
  vi.stubGlobal("document", Object.assign(new EventTarget(), { querySelector }));
});

const ends: (() => void)[] = [];
afterEach(() => {
  // Emptying the list while running it keeps one test's functions from being called again after
  // the next. They run first, while the timers and globals they were set up with still stand.
  for (const end of ends.splice(0)) end();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const card = (id: string, parentId: string | null = null, fields: Partial<Card> = {}): Card => ({
  ...toNodeView(sampleNode({ id, parentId })),
  ...fields,
});

/** Each card under the one before it. */
const chain = (length: number): readonly Card[] =>
  Array.from({ length }, (_, index) => card(`${index}`, index === 0 ? null : `${index - 1}`));

/**
 * The store is filled before the board is built. A null viewport stands for a canvas that has not
 * been fitted yet.
 */
const openBoard = (cards: readonly Card[], viewport: Viewport | null = home): Board => {
  const nodes = new Map(cards.map((one) => [one.id, one]));
  appStore.setState({ ...initialAppState, currentCanvasId: "canvas", nodes });
  // The two functions name the board before it is assigned, so they may run only after the
  // constructor has returned.
  const board: Board = new Board("canvas", viewport, {
    getViewport: () => board.store.getState().viewport ?? home,
    setViewport: (next) => board.viewportChanged(next),
  });
  ends.push(board.subscribe());
  board.sizeChanged(phone);
  return board;
};

/**
 * Merges into a card or adds it when the id is new. The map is copied, so that the store's
 * listeners see a different one.
 */
const change = (id: string, fields: Partial<Card>): void =>
  appStore.setState(({ nodes }) => ({ nodes: new Map(nodes).set(id, { ...(nodes.get(id) ?? card(id)), ...fields }) }));

/**
 * Reports heights as the page would. By default these are the mounted cards alone, as others have
 * no element to measure.
 */
const measure = (board: Board, height: number, ids = mountedIds(board)): void =>
  board.nodesChanged(ids.map((id) => ({ type: "dimensions", id, dimensions: { width: 340, height } })));

const mountedIds = (board: Board): string[] => board.store.getState().mounted.map(({ id }) => id);
const nodeOf = (board: Board, id: string) => board.store.getState().nodes.get(id);
/**
 * A second is enough for the delays and movements in these tests to end.
 */
const rest = (): unknown => vi.advanceTimersByTime(1_000);

describe("the cards", () => {
  test("a growing answer does not reach the board, and a selection only the cards on its path", () => {
    const board = openBoard([card("root"), card("a", "root", { status: "streaming" }), card("b", "root")]);
    const before = board.store.getState();
    change("a", { assistantMessage: "More" });
    // Compared by identity: more text in a running answer must not even make a new state.
    expect(board.store.getState()).toBe(before);

    appStore.setState({ selectedNodeId: "a" });
    expect(nodeOf(board, "b")).toBe(before.nodes.get("b"));
    expect(nodeOf(board, "root")?.data).toMatchObject({ onPath: true, isSelected: false, hasChildren: true });
    // The order is compared too. The line on the path comes last, although its card was added
    // first.
    expect(board.store.getState().edges).toMatchObject([
      { id: "root->b", onPath: false, isRunning: false },
      { id: "root->a", onPath: true, isRunning: true },
    ]);
  });

  test("cards that wait to be deleted are gone with their lines, and come back", () => {
    const board = openBoard(chain(3));
    // Names card 1 alone, yet card 2 below it goes as well, and card 0 no longer counts as having
    // children.
    appStore.setState({ pendingNodeDeletes: [{ canvasId: "canvas", rootNodeId: "1" } as PendingNodeDelete] });
    expect(board.store.getState()).toMatchObject({ mounted: [{ id: "0", data: { hasChildren: false } }], edges: [] });
    appStore.setState({ pendingNodeDeletes: [] });
    expect(mountedIds(board)).toEqual(["0", "1", "2"]);
  });

  test("a card that grows pushes the cards below it down", () => {
    const board = openBoard(chain(3));
    measure(board, 204, ["0"]);
    // Cards stand 80 apart. Card 0 with 204 puts card 1 at 284, and card 1, not yet measured,
    // takes a step of 280: 284 + 280 = 564.
    expect(nodeOf(board, "2")?.position).toEqual({ x: 0, y: 564 });
  });

  test.each([{ x: 0, y: 0 }, null])("a dragged card outlasts news, and goes back when called off: %o", (position) => {
    const board = openBoard([card("a", null, { position })]);
    board.beginDrag("a", true);
    board.dragBy(30, 40);
    // News about the card arrives in the middle of the drag and must not put it back to its stored
    // place.
    change("a", { status: "error" });
    expect(nodeOf(board, "a")).toMatchObject({ position: { x: 30, y: 40 }, data: { isLongPressDragging: true } });
    board.cancelDrag();
    expect(nodeOf(board, "a")).toMatchObject({ position: { x: 0, y: 0 }, data: { isLongPressDragging: false } });
  });
});

describe("a large canvas", () => {
  test("has on the page what is in sight, selected or under a finger", () => {
    const board = openBoard(chain(80));
    appStore.setState({ selectedNodeId: "79" });
    rest();
    // Cards start every 280, so card 3 at 840 just reaches into the 844 in sight. Card 79 is there
    // because it is selected.
    expect(mountedIds(board)).toEqual(["0", "1", "2", "3", "79"]);

    // Pointer 7 holds card 1, which must stay mounted however far the view moves.
    board.keep(7, "1");
    board.camera.jumpTo({ x: 0, y: -280 * 40, zoom: 1 });
    rest();
    // The sight runs from 11,200 to 12,044, where cards 40 to 43 start. Card 39, just above, is
    // mounted as well.
    expect(mountedIds(board)).toEqual(["1", "39", "40", "41", "42", "43", "79"]);

    // The card that has just left the sight stays for the way back.
    board.camera.jumpTo({ x: 0, y: -280 * 41, zoom: 1 });
    rest();
    expect(mountedIds(board)).toEqual(["1", "39", "40", "41", "42", "43", "44", "79"]);

    board.keep(7, null);
    board.camera.jumpTo({ x: 0, y: 0, zoom: 0.1 });
    rest();
    // At this zoom the cards in sight are not mounted, apart from the first and the selected one.
    expect(mountedIds(board)).toEqual(["0", "79"]);
    // Cards without an element are still found: the point lies at 100, 2,900 on the board, and
    // card 10 starts at 2,800.
    expect(board.cardAt({ x: 10, y: 290 })).toBe("10");
    // A board at rest leaves no timer or frame behind.
    expect(vi.getTimerCount()).toBe(0);
  });

  test("leads the keys from card to card also where none is in sight, and names them all", () => {
    const board = openBoard(chain(80), { x: 0, y: 0, zoom: 0.1 });
    for (const id of ["0", "1", "2"]) {
      // A card must be mounted before the keys move to it, since focus needs an element.
      expect(mountedIds(board)).toContain(id);
      board.keysMovedTo(id);
    }
    rest();
    expect(mountedIds(board)).toEqual(["0", "1", "2", "3"]);

    const { listed } = board.store.getState();
    measure(board, 360, ["1"]);
    // A new height changes no name, so the list stays the same object.
    expect(board.store.getState().listed).toBe(listed);
    appStore.setState({ unreadNodeCanvasIds: new Map([["40", "canvas"]]) });
    // No language is set in this file, and the name ends in the Chinese word for unread.
    expect(board.store.getState().listed[40]?.name).toMatch(/，未读$/);
  });

  test("keeps still as ordinary cards are measured, and makes room for a tall one", () => {
    const board = openBoard(chain(80));
    rest();
    measure(board, 204);
    // In steps of 204 + 80 it would be 568. So small a difference from the assumed height moves
    // nothing on a large canvas.
    expect(nodeOf(board, "2")?.position.y).toBe(560);
    const { nodes } = board.store.getState();
    measure(board, 204);
    expect(board.store.getState().nodes).toBe(nodes);
    measure(board, 360, ["1"]);
    // 280 + 360 + 80: the tall card 1 does push the next one down.
    expect(nodeOf(board, "2")?.position.y).toBe(720);
  });
});

describe("the view", () => {
  test("is fitted once the cards are measured, and again when a new size of the board shows none", () => {
    const board = openBoard(chain(2), null);
    ends.push(fitOnFirstShow(board), keepCardsInSight(board));
    rest();
    // Without measured heights there is nothing to fit, and the view stays unset.
    expect(board.store.getState().viewport).toBeNull();
    measure(board, 200);
    rest();
    // The width decides here: a card of 340 in 390, with a margin of 15 percent, gives about
    // 0.997.
    expect(board.camera.viewport.zoom).toBeCloseTo(390 / 340 / 1.15);

    board.camera.jumpTo({ x: 0, y: 600, zoom: 1 });
    rest();
    // Card 0 is still in sight at 600, so the view is left alone. At a height of 390 it no longer
    // is.
    expect(board.camera.viewport.y).toBe(600);
    board.sizeChanged({ width: 844, height: 390 });
    rest();
    // The middle of card 1, at 170, 380, comes to the middle of the new size.
    expect(board.camera.viewport).toEqual({ x: 422 - 170, y: 195 - 380, zoom: 1 });
  });

  test("of a tall canvas begins below the status panel, where there is room", () => {
    const board = openBoard(chain(8), null);
    ends.push(fitOnFirstShow(board));
    measure(board, 200);
    rest();
    // Centred, the cards would begin at about 55. They are moved down to 72, which still leaves
    // them whole within 844.
    expect(board.camera.viewport.y).toBeCloseTo(72);
    board.sizeChanged({ width: 844, height: 390 });
    // In a height of 390 the cards take 339, and 72 above them would push them out, so they stay
    // centred at about 25.
    expect(viewOfAllCards(board.store.getState())?.y).toBeCloseTo((390 - 390 / 1.15) / 2);
  });

  test("goes to a card that is asked for, however far away, once it is there", () => {
    const board = openBoard(chain(80));
    ends.push(serveFocusRequests(board));
    appStore.setState({ canvasFocusRequest: { canvasId: "canvas", nodeId: "new" } });
    rest();
    // The request waits, as its card does not exist yet.
    expect(board.camera.viewport).toEqual(home);

    change("new", { parentId: "79" });
    measure(board, 100);
    rest();
    expect(board.cardAt({ x: 195, y: 422 })).toBe("new");
    expect(appStore.getState().canvasFocusRequest).toBeNull();
  });

  // At zoom 0.5 the second card comes to -200 + 224 = 24 and -200 + 272 = 72, clear of the panel.
  // The third ends 24 from the right edge, at 500 - 304 + 170 = 366, with 242 free below it. The
  // last is 500 wide on the screen and is centred, with its top at 72.
  test.each([
    ["stays for a card in sight", { x: 100, y: 400 }, {}, { x: 0, y: 0 }],
    ["keeps the status panel off a card above", { x: -400, y: -400 }, {}, { x: 224, y: 272 }],
    ["leaves a card below the room to grow", { x: 1_000, y: 2_000 }, { status: "streaming" }, { x: -304, y: -448 }],
    [
      "shows a huge card from its top",
      { x: 0, y: 900 },
      { size: { width: 1_000, height: 1_200 } },
      { x: -55, y: -378 },
    ],
  ] as const)("asked gently, it keeps its zoom and %s", (_, position, fields, expected) => {
    const board = openBoard([card("a", null, { position, ...fields })], { ...home, zoom: 0.5 });
    ends.push(serveFocusRequests(board));
    measure(board, 100);
    appStore.setState({ canvasFocusRequest: { canvasId: "canvas", nodeId: "a", gently: true } });
    rest();
    expect(board.camera.viewport).toEqual({ ...expected, zoom: 0.5 });
  });

  test("is left to the guide while that frames cards", () => {
    const board = openBoard([card("a", null, { position: { x: 600, y: 900 } })]);
    ends.push(
      serveFocusRequests(board),
      revealLostCards(board, () => "a"),
    );
    // Kept out of the list of ends, because the test stops it halfway.
    const endKeeping = keepCardsInSight(board);
    const ask = (gently?: boolean) =>
      appStore.setState({ canvasFocusRequest: { canvasId: "canvas", nodeId: "a", gently } });
    guideStage = "read";
    measure(board, 100);
    for (const request of [() => ask(), () => ask(true), () => board.sizeChanged({ width: 390, height: 400 })]) {
      request();
      rest();
      expect(board.camera.viewport).toEqual(home);
      // The request is used up although the view did not move, so it cannot take effect later,
      // after the guide.
      expect(appStore.getState().canvasFocusRequest).toBeNull();
    }

    endKeeping();
    guideStage = "branch";
    ask();
    // In this stage the view does move, but after 300 ms the card has not yet reached the middle.
    vi.advanceTimersByTime(300);
    expect(board.cardAt({ x: 195, y: 200 })).toBeNull();
    rest();
    expect(board.cardAt({ x: 195, y: 200 })).toBe("a");
  });

  test("follows the open card when a panel covers it, and a note when the keyboard does", () => {
    const board = openBoard([card("a", null, { position: { x: 600, y: 400 } })]);
    let typedInId: string | null = null;
    ends.push(revealLostCards(board, () => typedInId));
    const viewAt = (width: number, height: number): Viewport => {
      board.sizeChanged({ width, height });
      rest();
      return board.camera.viewport;
    };
    appStore.setState({ selectedNodeId: "a" });
    // It was out of sight before.
    expect([viewAt(380, 844), viewAt(1_000, 844)]).toEqual([home, home]);
    // The card's right edge at 940 comes to 676, which is 24 inside the new width.
    expect(viewAt(700, 844)).toEqual({ ...home, x: -264 });
    // A lower board alone does not move the view. It takes typing in the card, as in the next
    // step.
    expect(viewAt(700, 500).y).toBe(0);
    typedInId = "a";
    expect(viewAt(700, 480).y).toBe(-240);
  });

  test("follows when every card in sight is carried off, but not to another card after a deletion", () => {
    const board = openBoard([card("a"), card("b", "a", { position: { x: 5_000, y: 0 } })]);
    ends.push(revealLostCards(board, () => null));
    change("a", { position: { x: 2_000, y: 100 } });
    rest();
    expect(board.cardAt({ x: 195, y: 200 })).toBe("a");
    const { viewport } = board.camera;
    // Removes the first entry, card a. Card b is far out of sight, and the view must not travel
    // there.
    appStore.setState(({ nodes }) => ({ nodes: new Map([...nodes].slice(1)) }));
    rest();
    expect(board.camera.viewport).toBe(viewport);
  });

  test("is stored when it rests, and when the page goes away before that", () => {
    const board = openBoard([], null);
    ends.push(rememberViewport(board));
    window.dispatchEvent(new Event("pagehide"));
    // A view that was never set is not written, even when the page goes away.
    expect(readStoredViewport("canvas")).toBeNull();
    board.camera.jumpTo({ x: 1, y: 2, zoom: 0.05 });
    rest();
    expect(readStoredViewport("canvas")).toEqual({ x: 1, y: 2, zoom: 0.05 });
    // No time passes before the page goes, so the waiting view has to be written at once.
    board.camera.jumpTo({ x: 3, y: 4, zoom: 2 });
    window.dispatchEvent(new Event("pagehide"));
    expect(readStoredViewport("canvas")).toEqual({ x: 3, y: 4, zoom: 2 });
  });

  // Broken JSON, null, a missing or textual coordinate and a zoom of 2.5 are refused as a whole.
  // The zooms 0.05 and 2 in the test above are accepted.
  test.each(["{", "null", '{"x":0,"zoom":1}', '{"x":"0","y":0,"zoom":1}', '{"x":0,"y":0,"zoom":2.5}'])(
    "is not taken from %s",
    (stored) => {
      localStorage.setItem("mossferry.canvasViewport.canvas", stored);
      expect(readStoredViewport("canvas")).toBeNull();
    },
  );
});
