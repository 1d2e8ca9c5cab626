/*
 * Checks how a polled request can end and how long each ending takes. `ask` sends one request
 * under fake time and reduces it to a text and the elapsed milliseconds, while the stubbed
 * computer decides what comes back. The expected times follow from the 750 ms between looks at the
 * list and the default limit of 70,000 ms.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { sampleDevice } from "#engine/remote/devices/testing/sample-device.ts";
import { stubComputer } from "../testing/stub-computer.ts";
import { pollRemoteCommand } from "./poll-remote-command.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const texts = { timedOut: "too late", unlisted: "gone", failed: "no answer" };

/** How a request ended, and after how many milliseconds. */
const ask = async (signal?: AbortSignal): Promise<readonly [string, number]> => {
  // The clock is fake, so the differences are exact and can be compared with equality.
  const startedAt = Date.now();
  const request = pollRemoteCommand(
    sampleDevice(),
    { action: "browse", directory: "" },
    { readAnswer: ({ nodeId }) => nodeId, texts, signal },
  );
  // The handlers are attached before time moves, so a rejection is never left unhandled, and the
  // time is taken when the request settles, not after the full advance.
  const outcome = request
    .catch((error: Error) => error.message)
    .then((text) => [text, Date.now() - startedAt] as const);
  // Longer than the slowest ending, 70,500 ms, so the outcome is settled by the time it is
  // awaited.
  await vi.advanceTimersByTimeAsync(100_000);
  return await outcome;
};

const refuse = (reason: string) => (): never => {
  throw new Error(reason);
};

// The limit is checked before each wait. After 93 waits 69,750 ms have passed, which is still
// below 70,000, so a 94th follows and the request gives up at 94 × 750 = 70,500.
test.each([
  ["the computer's answer", () => ({ nodeId: "answer" }), ["answer", 750]],
  ["the computer's reason", refuse("no such folder"), ["no such folder", 750]],
  ["a failure without a reason", refuse(""), ["no answer", 750]],
  ["an answer that cannot be read", () => ({}), ["no answer", 750]],
  ["no answer at all", () => undefined, ["too late", 70_500]],
])("a request ends with %s", async (_, answer, outcome) => {
  stubComputer(answer);
  expect(await ask()).toEqual(outcome);
});

test("a request that newer ones have pushed out of the list is given up", async () => {
  const { remoteAgent } = stubComputer();
  remoteAgent.commands = async () => [];
  expect(await ask()).toEqual(["gone", 750]);
});

test("what is settled at once needs no look at the list, and who has left is not waited for", async () => {
  const { remoteAgent } = stubComputer();
  const leaving = new AbortController();
  // Falls inside the second wait, which runs from 750 to 1,500 ms. An ending at exactly 1,000
  // shows that the abort cuts the wait short.
  setTimeout(() => leaving.abort(new Error("left")), 1_000);
  expect(await ask(leaving.signal)).toEqual(["left", 1_000]);
  // A row that is already finished skips the polling loop, hence zero milliseconds.
  remoteAgent.submit = async ({ id }) => ({ id, state: "succeeded", error: null, result: { nodeId: "known" } });
  expect(await ask()).toEqual(["known", 0]);
});
