// @vitest-environment happy-dom
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { useSidebarKeyboardHeight } from "./use-sidebar-keyboard-height.ts";

afterEach(() => {
  // Unmounting comes first, so that the hook clears its timer and frame while the fake clock that
  // issued them is still in place.
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const List = () => (
  <aside ref={useSidebarKeyboardHeight()}>
    <input aria-label="Name" />
  </aside>
);

test("the list keeps its height under a keyboard, and takes that of a window that stays low", () => {
  vi.useFakeTimers();
  vi.spyOn(navigator, "maxTouchPoints", "get").mockReturnValue(5);
  // The element measures 800 whatever the window does, so a pinned height is always 800px.
  vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 300, 800));
  const makeWindow = (height: number): void => {
    vi.stubGlobal("innerHeight", height);
    vi.stubGlobal("visualViewport", undefined);
    window.dispatchEvent(new Event("resize"));
  };
  makeWindow(800);
  render(<List />);
  const { style } = screen.getByRole("complementary");
  const field = screen.getByLabelText("Name");

  field.focus();
  makeWindow(500);
  // While a field has the focus no timer is set, so even a minute changes nothing.
  vi.advanceTimersByTime(60_000);
  expect(style.height).toBe("800px");
  field.blur();
  // Shorter than the 1,000 ms after which a low window is accepted.
  vi.advanceTimersByTime(300);
  expect(style.height).toBe("800px");
  makeWindow(800);
  expect(style.height).toBe("");

  // Nothing has the focus now, so the height is pinned only until that timer runs out.
  makeWindow(500);
  vi.advanceTimersByTime(2_000);
  expect(style.height).toBe("");
});
