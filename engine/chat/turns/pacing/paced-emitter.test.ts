/*
 * Checks on fake timers that text leaves at 4 code points every 20 ms, and what becomes of waiting
 * text when the page is hidden, drained or cancelled. The emitter reads the page when it is
 * created, so the test page is installed first.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { sendWindowEvent } from "#engine/shared/window-events.ts";
import { installTestPage, type TestPage } from "../testing/test-page.ts";
import { createVisiblePacedEmitter, type PacedEmitter } from "./paced-emitter.ts";

let pieces: string[];
let emitter: PacedEmitter;
let page: TestPage;

beforeEach(() => {
  vi.useFakeTimers();
  pieces = [];
  page = installTestPage();
  emitter = createVisiblePacedEmitter((text) => pieces.push(text));
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("text goes at an even pace, never in half characters, and the drain waits for the last of it", async () => {
  emitter.push("潮汐🌊🌊");
  vi.advanceTimersByTime(10);
  emitter.push("twice ");
  // The second push does not restart the timer, which still fires 20 ms after the first push.
  vi.advanceTimersByTime(9);
  expect(pieces).toEqual([]);
  const drained = vi.fn();
  const drain = emitter.drain().then(drained);
  await vi.advanceTimersByTimeAsync(21);
  expect([pieces, drained.mock.calls.length]).toEqual([["潮汐🌊🌊", "twic"], 0]);
  await vi.advanceTimersByTimeAsync(20);
  expect([pieces.at(-1), drained.mock.calls.length]).toEqual(["e ", 1]);
  await drain;
  expect(vi.getTimerCount()).toBe(0);
});

test("a long text comes whole, 200 characters a second", async () => {
  const text = Array.from({ length: 5_000 }, (_, index) => String.fromCodePoint(0x4e00 + index)).join("");
  emitter.push(text);
  // 5,000 characters at 4 a tick need 1,250 ticks, or 25,000 ms; 20 ms earlier exactly 4 are
  // missing.
  await vi.advanceTimersByTimeAsync(24_980);
  expect(pieces.join("")).toBe(text.slice(0, -4));
  await vi.advanceTimersByTimeAsync(20);
  expect(pieces.join("")).toBe(text);
});

test("while nobody looks the text gathers, and then shows in one piece", async () => {
  emitter.push("one two ");
  vi.advanceTimersByTime(20);
  page.setHidden(true);
  emitter.push("three ");
  // An inactive app keeps text back even when the page is visible again.
  sendWindowEvent("mossferry:app-active", false);
  page.setHidden(false);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(pieces).toEqual(["one "]);
  sendWindowEvent("mossferry:app-active", true);
  expect(pieces).toEqual(["one ", "two three "]);
  emitter.push("four five");
  await vi.advanceTimersByTimeAsync(20);
  expect(pieces.at(-1)).toBe("four");

  // Hiding the page moves the waiting text to the unseen part, and drain shows it although the
  // page is still hidden.
  page.setHidden(true);
  await emitter.drain();
  expect(pieces.slice(3)).toEqual([" five"]);
});

test("after a cancel nothing goes out and nobody waits", async () => {
  emitter.push("one two");
  const drain = emitter.drain();
  // Cancel also resolves a drain that is already waiting, and the push after it is ignored.
  emitter.cancel();
  await drain;
  emitter.push("three");
  page.setHidden(true);
  page.setHidden(false);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(pieces).toEqual([]);
});
