/*
 * Plays notices into a fake output that replaces the browser's `AudioContext`, and compares the
 * recorded tones with the expected pitch, start and peak. Fake timers let the time limits run out
 * without waiting. The module under test keeps its output and native player between calls, so the
 * cleanup after each test has to reset both.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  installNotificationSoundActivation,
  playNotificationSound,
  setNativeNotificationSound,
} from "./notification-sound.ts";

/** An output that writes down what it is to play. Its time stands still, and tones end as soon as they are started. */
class FakeContext {
  state = "suspended";
  currentTime = 10;
  readonly destination = "speaker";
  readonly played: { hertz: number; from: number; peak: number }[] = [];
  /** How waking it ends: at once, or never. */
  wakes = true;
  /**
   * When false, no tone reports its end. As the clock stays at 10, before the computed end, the
   * player cannot take the tones as finished and must fail.
   */
  plays = true;

  resume = (): Promise<void> => {
    if (!this.wakes) return new Promise(() => undefined);
    this.state = "running";
    return Promise.resolve();
  };
  close = async (): Promise<void> => {
    this.state = "closed";
  };
  createGain = () => {
    const gain = { peak: 0, setValueAtTime: vi.fn(), exponentialRampToValueAtTime: vi.fn() };
    // The ramp to the peak is set before the tone starts, so the last value noted belongs to the
    // tone being started.
    const ramp = { ...gain, linearRampToValueAtTime: (peak: number) => void this.#peaks.push(peak) };
    return { gain: ramp, connect: () => undefined, disconnect: () => undefined };
  };
  createOscillator = () => {
    const tone = {
      frequency: { value: 0 },
      onended: null as (() => void) | null,
      connect: (next: unknown) => next,
      disconnect: () => undefined,
      start: (from: number) => {
        this.played.push({ hertz: tone.frequency.value, from: from - 10, peak: this.#peaks.at(-1) ?? 0 });
        // The player sets `onended` only after starting all its tones. A direct call would find
        // null, and the playback would then time out.
        if (this.plays) queueMicrotask(() => tone.onended?.());
      },
      stop: () => undefined,
    };
    return tone;
  };
  readonly #peaks: number[] = [];
}

let shared: FakeContext;
let opened: number;
beforeEach(() => {
  vi.useFakeTimers();
  opened = 0;
  shared = new FakeContext();
  vi.stubGlobal(
    "AudioContext",
    class {
      constructor() {
        // An object returned from a constructor becomes the result of `new`, so tests can inspect
        // the very output the player uses, while the counter shows how often one was opened.
        opened += 1;
        // biome-ignore lint/correctness/noConstructorReturn: stands in for the browser's own
        return shared;
      }
    },
  );
});
afterEach(async () => {
  // Once the state is "closed", the module opens a new output at its next use instead of keeping
  // this test's.
  await shared.close();
  setNativeNotificationSound(null);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a question sounds twice as long as an answer, each as loud as it is set", async () => {
  // 150 is cut to 100, twice the default 50, so the peak is 0.2 × 2 = 0.4. NaN falls back to 50
  // and gives 0.2; 0 plays nothing.
  await playNotificationSound("approval", { volume: 150 });
  await playNotificationSound("error", { volume: Number.NaN });
  await playNotificationSound("done", { volume: 0 });
  expect(shared.played).toEqual(
    [
      { hertz: 1046.5, from: 0, peak: 0.4 },
      { hertz: 784, from: 0.18, peak: 0.4 },
      { hertz: 1046.5, from: 0.36, peak: 0.4 },
      { hertz: 784, from: 0.54, peak: 0.4 },
      { hertz: 440, from: 0, peak: 0.2 },
      { hertz: 330, from: 0.18, peak: 0.2 },
    ].map((tone) => ({ ...tone, from: expect.closeTo(tone.from) })),
  );
  expect([opened, shared.state]).toEqual([1, "running"]);
});

test("the phone's own player takes every sound but those for an output of their own", async () => {
  const player = vi.fn(async () => undefined);
  setNativeNotificationSound(player);
  await playNotificationSound("input", { volume: 300 });
  expect([player.mock.calls, opened]).toEqual([[["input", 100]], 0]);

  await playNotificationSound("done", { openContext: () => new AudioContext() });
  // An output of the caller's own bypasses the native player, gets both tones and is closed
  // afterwards.
  expect([player.mock.calls.length, shared.played.length, shared.state]).toEqual([1, 2, "closed"]);
});

test("a sound that is no longer wanted once the output is awake does not begin", async () => {
  // The first answer lets the output wake, the second comes after waking and stops the sound
  // before any tone.
  const isWanted = vi.fn().mockReturnValueOnce(true).mockReturnValue(false);
  await playNotificationSound("done", { isWanted });
  expect([shared.state, shared.played]).toEqual(["running", []]);
});

test.each([
  ["Audio activation timed out", { wakes: false }],
  ["Audio playback timed out", { plays: false }],
])("%s", async (message, fault) => {
  Object.assign(shared, fault);
  // The expectation is attached before time moves, so the rejection already has a handler when the
  // 5,000 ms limit strikes.
  const outcome = expect(playNotificationSound()).rejects.toThrow(message);
  await vi.advanceTimersByTimeAsync(5_000);
  await outcome;
});

test("a touch wakes the output for the next notice, until nobody listens any more", () => {
  const page = new EventTarget();
  const remove = installNotificationSoundActivation(page);
  page.dispatchEvent(new Event("touchend"));
  expect(shared.state).toBe("running");
  shared.state = "suspended";
  remove();
  page.dispatchEvent(new Event("click"));
  expect(shared.state).toBe("suspended");
});
