// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Tooltip } from "./tooltip.tsx";
import { placeTooltip } from "./tooltip-placement.ts";

/**
 * Every case starts its touch at x 50, so the move to 61 further down is a shift of 11 px.
 */
const finger = { pointerType: "touch", pointerId: 1, isPrimary: true, clientX: 50, clientY: 50 };
const onClick = vi.fn();
const button = () => screen.getByRole("button");
const isShown = () => screen.queryByRole("tooltip") !== null;
const wait = (ms: number) => act(() => void vi.advanceTimersByTime(ms));
/**
 * A finger cannot hover, so a browser sends the leave right after the up; both are sent to keep
 * that order.
 */
const lift = () => {
  fireEvent.pointerUp(button(), finger);
  fireEvent.pointerLeave(button(), finger);
};

beforeEach(() => {
  vi.useFakeTimers();
  onClick.mockClear();
  render(
    <Tooltip text="Why">
      <button type="button" aria-describedby="own" onClick={onClick} />
    </Tooltip>,
  );
});

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

// The first half holds for the full 500 ms, and the click that follows the lift must not reach the
// button. The second half stops at 499 ms, one short of that, so its click counts; the further 500
// ms would bring out a timer that outlived the lift.
test("a long press explains and presses nothing; the next tap presses and ends the explanation", () => {
  fireEvent.pointerDown(button(), finger);
  wait(500);
  lift();
  fireEvent.click(button(), { detail: 1 });
  expect(onClick).not.toHaveBeenCalled();
  // The child's own description stays first and the bubble's id is added after a space.
  expect(button().getAttribute("aria-describedby")).toBe(`own ${screen.getByRole("tooltip").id}`);

  fireEvent.pointerDown(button(), finger);
  wait(499);
  lift();
  fireEvent.click(button(), { detail: 1 });
  wait(500);
  expect([isShown(), onClick.mock.calls.length]).toEqual([false, 1]);
});

test("a long press that no click follows does not cost the keys their next press", () => {
  fireEvent.pointerDown(button(), finger);
  wait(500);
  lift();
  // Browsers give a click made with Enter or Space a `detail` of 0, which tells it from the click
  // of a pointer.
  fireEvent.click(button(), { detail: 0 });
  expect(onClick).toHaveBeenCalledOnce();
});

test.each([
  ["moves 11 px", () => fireEvent.pointerMove(button(), { ...finger, clientX: 61 })],
  ["is joined by another", () => fireEvent.pointerDown(button(), { ...finger, pointerId: 2, isPrimary: false })],
  ["is taken for scrolling", () => fireEvent.pointerCancel(button(), finger)],
])("a finger that %s opens nothing", (_, disturb) => {
  fireEvent.pointerDown(button(), finger);
  disturb();
  wait(500);
  expect(isShown()).toBe(false);
});

// A scroll event on an element does not bubble, yet it reaches the capturing listener on `window`.
test.each([
  ["leaving", () => fireEvent.pointerLeave(button(), { pointerType: "mouse" })],
  ["Escape", () => fireEvent.keyDown(document.body, { key: "Escape" })],
  ["any scrolling", () => fireEvent.scroll(document.body)],
  ["a press elsewhere", () => fireEvent.pointerDown(document.body, finger)],
])("the mouse opens the bubble and %s closes it", (_, dismiss) => {
  fireEvent.pointerEnter(button(), { pointerType: "mouse" });
  expect(isShown()).toBe(true);
  dismiss();
  expect(isShown()).toBe(false);
});

// With a bubble 200 wide and 40 high, the first left is 180 + (40 - 200) / 2 = 100 and the top 56
// - 8 - 40 = 8, just enough room. An anchor one pixel higher leaves 7, so the bubble goes below,
// to 55 + 40 + 8 = 103. At the right edge 280 is held back to 400 - 8 - 200 = 192.
test.each([
  ["centred above", { left: 180, top: 56 }, { left: 100, top: 8 }],
  ["below an anchor at the top", { left: 0, top: 55 }, { left: 8, top: 103 }],
  ["inside the right edge", { left: 360, top: 400 }, { left: 192, top: 352 }],
])("the bubble stands %s", (_, anchor, place) => {
  const window = { width: 400, height: 800 };
  expect(placeTooltip({ ...anchor, width: 40, height: 40 }, { width: 200, height: 40 }, window)).toEqual(place);
});
