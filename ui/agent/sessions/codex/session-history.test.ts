/*
 * Checks which message a failed listing ends with: one for a computer that throws, one for an
 * answer without session history, and one for a history without a page.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { RemoteCommandResult } from "#engine/remote/commands/command-result.ts";
import { sampleDevice } from "#engine/remote/devices/testing/sample-device.ts";
import { stubComputer } from "../../testing/stub-computer.ts";
import { createRemoteSessionHistoryApi } from "./session-history.ts";

// Asking goes through polling, so the clock is moved by hand instead of waited for.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const refuse = (): never => {
  throw new Error("");
};

test.each<[string, () => RemoteCommandResult, string]>([
  ["fails without a reason", refuse, "Resource query failed; retry"],
  ["returns nothing", () => ({}), "Session browser returned no result"],
  ["returns something else", () => ({ sessionHistory: { detail: {} } }), "Session list unavailable"],
])("a list of sessions says so when the computer %s", async (_, answer, message) => {
  stubComputer(answer);
  // Without this flag the api would reject before asking the computer.
  const history = createRemoteSessionHistoryApi(sampleDevice({}, { sessionHistory: true }));
  const listing = history.listSessions({ source: "cli" }, new AbortController().signal);
  // The expectation is attached before time moves on, so the rejection finds a handler when it
  // happens.
  const outcome = expect(listing).rejects.toThrow(message);
  await vi.advanceTimersByTimeAsync(1_000);
  await outcome;
});
