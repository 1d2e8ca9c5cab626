import { expect, test, vi } from "vitest";
import { afterFourFrames, afterTwoFrames, type FrameSource } from "./frame-delay.ts";

test("a callback comes in its frame, and not at all once called off on the way", () => {
  const waiting = new Map<number, () => void>();
  let requests = 0;
  const frames: FrameSource = {
    requestFrame: (callback) => {
      waiting.set(requests, callback);
      return requests++;
    },
    cancelFrame: (request) => void waiting.delete(request),
  };
  const [two, four, calledOff] = [vi.fn(), vi.fn(), vi.fn()];
  afterTwoFrames(two, frames);
  afterFourFrames(four, frames);
  const callOff = afterFourFrames(calledOff, frames);

  const calls = [1, 2, 3, 4, 5].map((frame) => {
    if (frame === 4) callOff();
    const due = [...waiting.values()];
    waiting.clear();
    for (const callback of due) callback();
    return [two, four, calledOff].map(({ mock }) => mock.calls.length).join("");
  });
  expect(calls).toEqual(["000", "100", "100", "110", "110"]);
});
