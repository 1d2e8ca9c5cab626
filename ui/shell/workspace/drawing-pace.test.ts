// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import { nextTask } from "#engine/shared/async.ts";
import { createDrawingPace } from "./drawing-pace.ts";

/**
 * Each call has its own pace, signal and record, so one page can be ended while another goes on.
 * The first letter of a text is its key: "a1" and "a3" compete for one place, "b1" has another.
 */
const openPace = () => {
  const mounted = new AbortController();
  const pace = createDrawingPace(mounted.signal);
  const drawn: string[] = [];
  const offer = (...texts: readonly string[]): void => {
    for (const text of texts) pace.offer(text.charAt(0), () => drawn.push(text));
  };
  return { mounted, pace, drawn, offer };
};

test("the first piece is drawn at once, and of those that come meanwhile the last of each text", async () => {
  const { drawn, offer } = openPace();
  // "a1" is drawn inside `offer`, because the drawing loop runs synchronously up to its first
  // wait. "a3" then replaces "a2" but keeps its earlier place in the map, so it comes before "b1".
  offer("a1", "a2", "b1", "a3");
  expect(drawn).toEqual(["a1"]);
  await vi.waitFor(() => expect(drawn).toEqual(["a1", "a3", "b1"]));
  offer("a4");
  await vi.waitFor(() => expect(drawn.at(-1)).toBe("a4"));
});

test("what waits comes before an ending, and never reaches another account", async () => {
  const [ending, leaving, staying] = [openPace(), openPace(), openPace()];
  ending.offer("a1", "a2");
  ending.pace.flush();
  expect(ending.drawn).toEqual(["a1", "a2"]);

  leaving.offer("a1", "a2");
  leaving.mounted.abort();
  // Three drawings on the page that stays give the aborted one ample time to draw "a2", if it
  // still could.
  for (const text of ["a1", "a2", "a3"]) {
    staying.offer(text);
    await vi.waitFor(() => expect(staying.drawn).toContain(text));
  }
  expect([ending.drawn, leaving.drawn]).toEqual([["a1", "a2"], ["a1"]]);
});

test.each([
  ["a slow drawing waits for the next key, or for the typing to end", 50, ["a1"]],
  ["a brief one does not", 1, ["a1", "a2"]],
])("while somebody types, %s", async (_, drawingMs, drawnBetweenKeys) => {
  vi.useFakeTimers({ toFake: ["setTimeout", "requestAnimationFrame", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const pass = async (ms: number): Promise<void> => {
    for (let passed = 0; passed < ms; passed += 10) {
      await nextTask();
      await vi.advanceTimersByTimeAsync(10);
    }
  };
  const { mounted, pace, drawn } = openPace();
  const offer = (text: string): void =>
    pace.offer("a", () => {
      // Moves the faked clock within the change, so that the pace measures a drawing of this
      // length: 50 ms is above its limit of 16, 1 ms is below.
      vi.advanceTimersByTime(drawingMs);
      drawn.push(text);
    });
  const type = (): void => void document.body.dispatchEvent(new Event("input"));

  // The key makes typing last until 500 ms. After a drawing of 50 ms and its rest, "a2" is
  // therefore still held back at 350.
  type();
  offer("a1");
  offer("a2");
  await pass(350);
  expect(drawn).toEqual(drawnBetweenKeys);
  type();
  await pass(60);
  expect(drawn).toEqual(["a1", "a2"]);
  // No key follows this one, so "a3" has to come when the 500 ms since the last key have run out.
  offer("a3");
  await pass(600);
  expect(drawn).toEqual(["a1", "a2", "a3"]);
  // Takes the input listener off the document, which the next case uses too.
  mounted.abort();
});
