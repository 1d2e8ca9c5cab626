/*
 * Pins how a card's token counts and notes are written, read back and added up. Damaged stored
 * values have to drop out quietly instead of failing.
 */
import { expect, test } from "vitest";
import type { TokenUsage } from "#engine/shared/event-hub.ts";
import { addUsage, encodeNodeUsage, liveTurnMarks, parseNodeUsage, type TurnMetadata } from "./node-usage.ts";

/**
 * With no thinking and no text, encoding writes no `_mos` unless a duration is known.
 */
const quiet: TurnMetadata = { thinkingEnabled: false, reasoningMessage: "" };
const thinking: TurnMetadata = { thinkingEnabled: true, reasoningMessage: "Because" };

// Columns after the name: new counts, new metadata, what was stored, what is expected. The first
// row also shows old thinking notes going while the counts stay.
test.each<[string, TokenUsage | null | undefined, TurnMetadata, unknown, unknown]>([
  ["counts stay when none are given", undefined, quiet, { totalTokens: 5, _mos: thinking }, { totalTokens: 5 }],
  ["counts are replaced as a whole", { inputTokens: 1 }, quiet, { totalTokens: 5 }, { inputTokens: 1 }],
  ["counts are removed", null, quiet, { totalTokens: 5 }, null],
  ["marks and unknown keys are carried along", null, quiet, { ...liveTurnMarks, new: 1 }, { ...liveTurnMarks, new: 1 }],
  [
    "an agent's duration stays",
    undefined,
    thinking,
    { _mos: { durationMs: 7 } },
    { _mos: { ...thinking, durationMs: 7 } },
  ],
  ["damaged usage counts as none", undefined, quiet, ["totalTokens"], null],
])("%s", (_, tokens, metadata, previous, expected) => {
  expect(encodeNodeUsage(tokens, metadata, previous)).toEqual(expected);
});

test("only numbers count as tokens, and only whole times as a duration", () => {
  // Nothing is converted: "5" is no number, 1 is not true, and -1 is no duration.
  const stored = { inputTokens: "5", totalTokens: 9, _mos: { thinkingEnabled: 1, durationMs: -1 } };
  expect(parseNodeUsage(stored)).toEqual({ usage: { totalTokens: 9 }, metadata: quiet });
  expect(parseNodeUsage("text")).toEqual({ usage: null, metadata: quiet });
});

test("a sum knows totals that only one side gives", () => {
  // The second side gives no total, so 2 + 3 stands in for it: 10 + 5 = 15.
  expect(addUsage({ totalTokens: 10 }, { inputTokens: 2, outputTokens: 3 })).toEqual({
    inputTokens: 2,
    outputTokens: 3,
    totalTokens: 15,
  });
  expect(addUsage(null, null)).toBeNull();
});
