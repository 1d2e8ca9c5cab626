// @vitest-environment happy-dom
import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { initialAppState } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { slideDetailOut } from "./detail-close-animation.ts";
import { useDetailPanel } from "./use-detail-panel.ts";

// The automatic mock of slideDetailOut returns undefined, so a close ends at once unless a test
// supplies a way to call it off.
vi.mock("./detail-close-animation.ts");

// Unmounting comes first, so that the hook no longer follows the store when it is reset. The mock
// reset takes back the return value that the last test sets.
afterEach(() => {
  cleanup();
  localStorage.clear();
  appStore.setState(initialAppState);
  vi.resetAllMocks();
});

const goTo = (currentCanvasId: string, selectedNodeId: string | null): void =>
  act(() => appStore.setState({ currentCanvasId, selectedNodeId }));

/**
 * Notes canvas and visibility at each render, so that a wrong state shows up even if the next
 * render corrects it.
 */
const openPanel = () => {
  const onClose = vi.fn();
  const rendered: string[] = [];
  const { result } = renderHook(() => {
    const [visible, panel] = useDetailPanel(onClose);
    rendered.push(`${appStore.getState().currentCanvasId} ${visible}`);
    return { visible, panel };
  });
  return { panel: result.current.panel, isVisible: () => result.current.visible, onClose, rendered };
};

test("each canvas keeps its own choice, from its first render on and over a restart", () => {
  const { panel, isVisible, rendered } = openPanel();
  goTo("tides", "a");
  act(panel.open);
  goTo("tides", "b");
  expect(isVisible()).toBe(true);
  goTo("ferries", "c");
  // No choice is stored for this canvas, and the store subscription has hidden the panel before
  // React renders the change.
  expect(rendered).not.toContain("ferries true");
  goTo("tides", "b");
  expect(isVisible()).toBe(true);

  // The store still holds canvas and card, so the new hook must read the stored choice in its very
  // first render.
  cleanup();
  expect(openPanel().rendered[0]).toBe("tides true");
});

test("losing the selection closes the panel; it comes back only when it is asked for", () => {
  const { panel, isVisible, onClose } = openPanel();
  goTo("tides", "a");
  act(panel.open);
  // Losing the card closes the panel and stores false, which is what the next selection then
  // finds.
  goTo("tides", null);
  goTo("tides", "a");
  expect(isVisible()).toBe(false);

  goTo("tides", null);
  onClose.mockClear();
  // Both happen before the layout effect judges the selection. It then finds true stored and
  // opens, where the false from before would have made it close.
  act(() => {
    appStore.setState({ selectedNodeId: "a" });
    panel.open();
  });
  expect(isVisible()).toBe(true);
  expect(onClose).not.toHaveBeenCalled();
});

test("the panel stays while it slides out, once, and an open or another canvas calls the close off", async () => {
  const callOff = vi.fn();
  const slide = vi.mocked(slideDetailOut).mockReturnValue(callOff);
  const { panel, isVisible, onClose } = openPanel();
  const ends = vi.fn();
  const close = (): void => act(() => void panel.close().then(ends));
  goTo("tides", "a");
  act(panel.open);
  close();
  close();
  // The second close joins the first: one slide, a panel still in sight, but no longer wanted.
  expect([slide.mock.calls.length, isVisible(), panel.isWanted()]).toEqual([1, true, false]);
  act(panel.open);
  close();
  goTo("ferries", "c");
  // The open and the change of canvas each put the panel back, and neither reports an end.
  expect([callOff.mock.calls.length, onClose.mock.calls.flat()]).toEqual([2, ["start", "start"]]);
  onClose.mockClear();

  act(panel.open);
  close();
  // Plays the end of the slide by running the callback that slideDetailOut was given.
  act(() => slide.mock.lastCall?.[0]());
  expect([isVisible(), onClose.mock.calls.flat()]).toEqual([false, ["start", "end"]]);
  // Four calls of close, four endings: two share the promise that the open resolved, one was
  // resolved by the change of canvas, and one by the finished slide.
  await vi.waitFor(() => expect(ends).toHaveBeenCalledTimes(4));
});
