// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { watchPage } from "./watch-page.ts";

afterEach(() => vi.useRealTimers());

test("a watch that ends itself while it looks does not look again", () => {
  vi.useFakeTimers();
  let looks = 0;
  const stop = watchPage(() => {
    looks += 1;
    if (looks === 3) stop();
    return 32;
  });
  // With a rest of 32 the third look falls well within this second; the scroll then tries the
  // other way to a look.
  vi.advanceTimersByTime(1_000);
  document.dispatchEvent(new Event("scroll"));
  expect(looks).toBe(3);
});
