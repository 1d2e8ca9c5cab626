// @vitest-environment happy-dom
import { act, fireEvent, render, screen } from "@testing-library/react";
import { Profiler } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import { toNodeView } from "#engine/store/records/record-views.ts";
import { sampleNode } from "#engine/store/testing/sample-records.ts";
import { type Canvas, initialAppState, type UserInputRequest } from "#ui/store/app-state.ts";
import { appStore, closeDialog } from "#ui/store/app-store.ts";
import { renewStoreSession } from "#ui/store/store-session.ts";
import { applyDelta } from "#ui/store/streaming/stream-events.ts";
import { idleSync, installScriptedEngine, pass } from "../account/testing/scripted-engine.ts";
import { Sidebar, type SidebarProps } from "./sidebar.tsx";

const card = toNodeView(sampleNode({ id: "tide", canvasId: "ferry", status: "streaming", assistantMessage: "" }));
const onClose = vi.fn();
const onOpenCard = vi.fn();
const onRender = vi.fn();
const deleteInEngine = vi.fn<() => Promise<void>>();
let engine: ReturnType<typeof installScriptedEngine>;

// Swaps in a fresh engine and store session for each test, with one canvas in the list and no open
// one. `Object.assign` replaces whole namespaces of `api`, so `canvas` offers nothing but `delete`
// here. The window is 1000 wide, which makes the default sidebar width min(256, 300) = 256.
beforeEach(() => {
  engine = installScriptedEngine();
  vi.clearAllMocks();
  const node = { tree: async () => [card] };
  const codebase = { listForCanvas: async () => [] };
  Object.assign(api, { node, codebase, canvas: { delete: deleteInEngine } });
  localStorage.clear();
  resizeWindow(1000, 800);
  renewStoreSession();
  appStore.setState({ ...initialAppState, canvases: [{ id: "ferry", title: "Ferry", updatedAt: 1 } as Canvas] });
});

/**
 * Both sizes are set before the event fires, because the listeners read them from `window` when
 * they are called.
 */
const resizeWindow = (innerWidth: number, innerHeight: number): void => {
  Object.assign(window, { innerWidth, innerHeight });
  fireEvent(window, new Event("resize"));
};
/**
 * Renders an open drawer unless `props`, spread last, says otherwise. The wait lets what the mount
 * started settle before the sidebar element is returned.
 */
const show = async (props: Partial<SidebarProps> = {}): Promise<HTMLElement> => {
  render(
    <Profiler id="list" onRender={onRender}>
      <Sidebar
        drawer
        mobileOpen
        inlineHidden={false}
        resizable={false}
        onClose={onClose}
        onOpenCard={onOpenCard}
        {...props}
      />
    </Profiler>,
  );
  await pass();
  return screen.getByRole("complementary");
};
/**
 * One pointer id ties the presses, moves and releases of a gesture together. `isPrimary` must be
 * true, as the resize strip ignores other pointers.
 */
const finger = (clientX: number, clientY = 0) => ({
  pointerType: "touch",
  pointerId: 7,
  isPrimary: true,
  clientX,
  clientY,
});

test("nothing renders while an answer grows", async () => {
  appStore.setState({ currentCanvasId: "ferry", nodes: new Map([[card.id, card]]) });
  await show();
  expect(screen.getByRole("listitem").className).toBe("canvas-list-card is-current is-generating");
  // Drops the commits of the mount, so that only those caused by the deltas count.
  onRender.mockClear();
  // Each delta carries the whole text so far, not the piece that was added.
  for (const textSoFar of ["It ", "It rises ", "It rises twice"]) act(() => applyDelta({ nodeId: card.id, textSoFar }));
  // Shows that the deltas did reach the store; without this, the next check would also pass if
  // they had been lost.
  expect(appStore.getState().nodes.get(card.id)?.assistantMessage).toBe("It rises twice");
  expect(onRender).not.toHaveBeenCalled();
});

test("a canvas tells that something is asked there, until it is answered or skipped", async () => {
  await show();
  // The same request is put in the store with each status in turn. An expired one still counts as
  // asked, so the tag shows for the first and the last.
  const tags = (["pending", "answered", "skipped", "expired"] as const).map((status) => {
    const request = { id: "asked", nodeId: "tide", canvasId: "ferry", status } as UserInputRequest;
    act(() => appStore.setState({ userInputRequests: [request] }));
    return screen.queryByText("Question") !== null;
  });
  expect(tags).toEqual([true, false, false, true]);
});

test("a routine sync changes nothing in the list, and one that takes its time is told", async () => {
  const list = await show();
  const sync = (syncing: boolean) => engine.emit("syncStatus", { ...idleSync, lastSyncAt: Date.now(), syncing });
  await sync(false);
  const atRest = list.innerHTML;
  // Each round stays below the delay of the syncing flag and ends with a finished sync, which
  // resets it. Three rounds of 600 therefore never add up to a visible "Syncing…", while the
  // single wait of 1,000 below does.
  for (let round = 0; round < 3; round += 1) {
    await sync(true);
    await pass(600);
    expect(list.innerHTML).toBe(atRest);
    await sync(false);
  }
  await sync(true);
  await pass(1_000);
  expect(list.querySelector(".sync-line")?.textContent).toBe("Syncing…");
  await sync(false);
  expect(list.innerHTML).toBe(atRest);
});

test("a deletion shows while it runs, and its failure is told", async () => {
  // The test holds this promise open, so that the running state can be seen before it decides the
  // outcome.
  const deletion = Promise.withResolvers<void>();
  deleteInEngine.mockReturnValue(deletion.promise);
  await show();
  // The first click is answered with no and the second with yes. Only the second may reach the
  // engine, hence the single call expected below.
  for (const answer of [false, true]) {
    fireEvent.click(screen.getByRole("button", { name: "Delete canvas" }));
    closeDialog(answer);
    await pass();
  }
  expect(screen.getByRole("button", { name: "Deleting…" })).toHaveProperty("disabled", true);
  deletion.reject(new Error("Disk full"));
  await pass();
  expect([deleteInEngine.mock.calls.length, appStore.getState().banner]).toEqual([
    1,
    "Could not delete canvas: Disk full",
  ]);
  expect(screen.getByRole("button", { name: "Delete canvas" })).toHaveProperty("disabled", false);
});

test("a damaged attachment leads to its card, or says that the card is gone", async () => {
  const issue = { file: "f", name: "map.png", canvasId: "ferry", canvasTitle: "", message: "" };
  // Three ways a jump can end: a canvas that is not in the list, a listed canvas whose tree lacks
  // the card, and a card that exists. The last keeps the empty message, so its button bears the
  // fallback text.
  const attachmentIssues = [
    { ...issue, nodeId: "far", canvasId: "deleted", message: "Far" },
    { ...issue, nodeId: "gone", message: "Lost" },
    { ...issue, nodeId: card.id },
  ];
  await show();
  await engine.emit("syncStatus", { ...idleSync, warning: "Torn", attachmentIssues });

  fireEvent.click(screen.getByText("Far"));
  await pass();
  expect(appStore.getState().currentCanvasId).toBeNull();

  fireEvent.click(screen.getByText("Lost"));
  await pass();
  expect([screen.getByRole("alert").textContent, onOpenCard.mock.calls]).toEqual([
    expect.stringMatching(/^Cannot/),
    [],
  ]);

  fireEvent.click(screen.getByText("Attachment-only message"));
  await pass();
  // The successful jump also clears the alert left by the failed one. `[[]]` stands for one call
  // without arguments.
  expect([screen.queryByRole("alert"), onOpenCard.mock.calls]).toEqual([null, [[]]]);
  expect(appStore.getState()).toMatchObject({
    selectedNodeId: card.id,
    detailTopRequest: { nodeId: card.id },
    canvasFocusRequest: { canvasId: "ferry", nodeId: card.id },
  });
});

test("a jump that fails after the list has gone is told in the banner", async () => {
  const issue = { file: "f", name: "map.png", canvasId: "ferry", canvasTitle: "", nodeId: "gone", message: "Lost" };
  const sidebar = await show();
  await engine.emit("syncStatus", { ...idleSync, warning: "Torn", attachmentIssues: [issue] });
  fireEvent.click(screen.getByText("Lost"));
  await pass();
  // While the list can still be seen, its own alert tells of the failure and the banner stays
  // empty.
  expect(appStore.getState().banner).toBeNull();

  fireEvent.click(screen.getByText("Lost"));
  // Set after the click but before the jump settles, since the component looks for an inert
  // ancestor only once the result is there.
  sidebar.setAttribute("inert", "");
  await pass();
  expect(appStore.getState().banner).toMatch(/^Cannot open this message/);
});

test("a swipe to the left closes the drawer without opening what lay under the finger", async () => {
  await show();
  const name = screen.getByText("Ferry");
  fireEvent.pointerDown(name, finger(200));
  // Moving 30 down with no way to the left gives the gesture up, so the release 100 further left
  // closes nothing.
  fireEvent.pointerMove(name, finger(200, 30));
  fireEvent.pointerUp(name, finger(100));
  fireEvent.pointerDown(name, finger(200));
  // 48 to the left with 25 down is not yet a swipe, but it does not end the gesture either. The
  // release at the same 48 with only 20 down completes it.
  fireEvent.pointerMove(name, finger(152, 25));
  expect(onClose).not.toHaveBeenCalled();

  fireEvent.pointerUp(name, finger(152, 20));
  // A detail of 1 marks a click made by a pointer. It must be swallowed, or the canvas under the
  // finger would open.
  fireEvent.click(name, { detail: 1 });
  await pass();
  expect([onClose.mock.calls.length, appStore.getState().currentCanvasId]).toEqual([1, null]);
});

test("a finger resizes only after it has rested, and the width outlives a narrow window", async () => {
  // Below the least width of 180, so the stored value is ignored and the sidebar starts at 256.
  localStorage.setItem("mossferry.sidebarWidth", "150");
  const sidebar = await show({ drawer: false, mobileOpen: false, resizable: true });
  const width = () => Number.parseFloat(sidebar.style.getPropertyValue("--sidebar-inline-width"));
  // The test DOM does no layout, so the measured width is taken from the style. A drag reads it as
  // its base.
  vi.spyOn(sidebar, "getBoundingClientRect").mockImplementation(() => new DOMRect(0, 0, width(), 800));
  const strip = screen.getByRole("separator");
  // `slip` is how far the finger strays before it has rested. The move to 500 comes after the
  // release and must have no effect.
  const drag = async (slip: number): Promise<number> => {
    fireEvent.pointerDown(strip, finger(256));
    fireEvent.pointerMove(strip, finger(256 + slip));
    await pass(350);
    fireEvent.pointerMove(strip, finger(400));
    fireEvent.pointerUp(strip, finger(400));
    fireEvent.pointerMove(strip, finger(500));
    return width();
  };
  // A slip of 11 calls the drag off, one of 10 is tolerated. Travel then counts from where the
  // finger rested, at 266: 400 - 266 = 134, and 256 + 134 = 390.
  expect([await drag(11), await drag(10)]).toEqual([256, 390]);

  // The canvas keeps 180 as long as the list can: 500 - 180 = 320. At 300 only 120 would be left,
  // so the least width of 180 wins. At 1000 the stored 390 fits again.
  const widths = [500, 300, 1000].map((windowWidth) => {
    resizeWindow(windowWidth, 800);
    return width();
  });
  expect(widths).toEqual([320, 180, 390]);
});

test("the soft keyboard does not squeeze the list, but turning the phone measures it anew", async () => {
  vi.spyOn(navigator, "maxTouchPoints", "get").mockReturnValue(5);
  // Must be in place before the render, because the hook measures its base height on mount.
  vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockImplementation(
    () => new DOMRect(0, 0, 300, innerHeight),
  );
  const sidebar = await show();
  // From a base of 800, a height of 500 is a squeeze of more than 100 and pins the list at 800px;
  // 800 releases it. The width change from 1000 to 800 exceeds 80 and counts as a turn, so 400
  // becomes the new base, which 200 then squeezes.
  const sizes = [
    [1000, 500],
    [1000, 800],
    [1000, 500],
    [800, 400],
    [800, 200],
  ] as const;
  const heights = sizes.map(([width, height]) => {
    resizeWindow(width, height);
    return sidebar.style.height;
  });
  expect(heights).toEqual(["800px", "", "800px", "", "400px"]);
});
