import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { joinDeltas, type StreamPart } from "./joined-deltas.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// Its breaks are real ones, which no test's clock can wait for.
vi.mock("#engine/shared/async.ts", () => ({ yieldToPage: async () => undefined }));

const text = (delta: string, id = "answer") => ({ type: "text-delta", id, delta }) as const;
const thought = (delta: string) => ({ type: "reasoning-delta", id: "answer", delta }) as const;

/** Lets parts and failures come at their times, and gives what came out, and when. */
const pass = async (...arrivals: readonly (readonly [at: number, StreamPart | Error])[]) => {
  const source = new ReadableStream<StreamPart>({
    start: (controller) => {
      for (const [at, part] of arrivals) {
        setTimeout(() => (part instanceof Error ? controller.error(part) : controller.enqueue(part)), at);
      }
    },
  });
  const start = Date.now();
  const passed: (readonly [number, unknown])[] = [];
  const note = (part: unknown): void => void passed.push([Date.now() - start, part]);
  joinDeltas(source)
    .pipeTo(new WritableStream({ write: note }))
    .catch(note);
  await vi.runAllTimersAsync();
  return passed;
};

test("pieces that follow each other closely are joined, and none waits for long", async () => {
  const passed = await pass([0, text("The")], [10, text(" moon")], [20, text(" pulls")], [200, text(".")]);
  expect(passed).toEqual([
    [0, text("The")],
    [50, text(" moon pulls")],
    [200, text(".")],
  ]);
});

test("texts stay apart and keep what the vendor says of them, and a failure loses nothing that came before it", async () => {
  const providerMetadata = { vendor: { signature: "signed" } };
  const cut = new Error("The connection was cut");
  const parts = [
    thought("Hm"),
    { ...thought(","), providerMetadata },
    thought(" tides"),
    text("The"),
    text("A", "other"),
    text(" sea", "other"),
    text(" rises", "other"),
    cut,
  ];
  expect(await pass(...parts.map((part, at) => [at, part] as const))).toEqual([
    [0, thought("Hm")],
    [3, { ...thought(", tides"), providerMetadata }],
    [3, text("The")],
    [4, text("A", "other")],
    [7, text(" sea rises", "other")],
    [7, cut],
  ]);
});
