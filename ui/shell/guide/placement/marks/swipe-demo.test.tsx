// @vitest-environment happy-dom
import { cleanup, createEvent, fireEvent, render } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { GuideSwipeDemo } from "./swipe-demo.tsx";

const listTab = document.createElement("button");

beforeEach(() => {
  // Without a layout engine each box would be empty and `boxOf` would give null. With this box the
  // tab counts as in sight, so a strip can be placed.
  vi.spyOn(Element.prototype, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 300, 16, 52));
  Element.prototype.setPointerCapture = vi.fn();
  listTab.className = "mobile-menu-button";
  document.body.append(listTab);
});
afterEach(() => {
  cleanup();
  listTab.remove();
  vi.restoreAllMocks();
});

const showDemo = () => {
  const onSwipe = vi.fn();
  const { container } = render(<GuideSwipeDemo kind="canvas-list" onSwipe={onSwipe} />);
  const strip = container.querySelector("[data-guide-swipe]") ?? expect.unreachable();
  return { strip, onSwipe };
};

/**
 * Each pair is the distance from the press at 20, 320, not from the move before: [48, 23] is sent
 * as the point 68, 343.
 */
type Way = readonly (readonly [x: number, y: number])[];

// The touch rows hold the limits: 47 across is too short, 48 with 23 down counts, 48 with 24 down
// does not. Later moves neither repeat a swipe nor revive a cancelled one.
test.each<[string, string, Way, number]>([
  ["a swipe that is too short", "touch", [[47, 0]], 0],
  [
    "a swipe that goes on",
    "touch",
    [
      [48, 23],
      [90, 23],
      [140, 23],
    ],
    1,
  ],
  ["one that climbs too much", "touch", [[48, 24]], 0],
  [
    "one that began backwards",
    "touch",
    [
      [-13, 0],
      [80, 0],
    ],
    0,
  ],
  [
    "one that began downwards",
    "touch",
    [
      [10, 13],
      [80, 13],
    ],
    0,
  ],
  ["a pen", "pen", [[60, 0]], 1],
  ["a mouse", "mouse", [[60, 0]], 0],
])("%s", (_, pointerType, way, swipes) => {
  const { strip, onSwipe } = showDemo();
  const press = { pointerId: 1, pointerType, isPrimary: true };
  // The pointer's fields are set on the finished event, so the handlers read them whatever the
  // event's constructor keeps.
  const send = (event: Event): void => {
    fireEvent(strip, Object.assign(event, press));
  };
  send(createEvent.pointerDown(strip, { clientX: 20, clientY: 320 }));
  for (const [x, y] of way) send(createEvent.pointerMove(strip, { clientX: 20 + x, clientY: 320 + y }));
  expect(onSwipe).toHaveBeenCalledTimes(swipes);
});
