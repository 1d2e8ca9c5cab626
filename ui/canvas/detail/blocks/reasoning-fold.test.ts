/*
 * Checks how the reasoning fold opens and closes by itself, and how marker lines are removed from
 * the shown text.
 */
import { expect, test } from "vitest";
import { claudeCodeProviderId } from "#engine/shared/identifiers.ts";
import { firstFold, foldAfter, shownReasoning, toggledFold } from "./reasoning-fold.ts";

/**
 * Two moments of one running turn: before any thought, and with the first.
 */
const waiting = { isStreaming: true, isClaudeCode: false, hasText: false };
const thinking = { ...waiting, hasText: true };

test("reasoning is open while it is written, and folded on a card that was done before", () => {
  expect(foldAfter(firstFold(waiting), { ...thinking, isStreaming: false }).open).toBe(true);
  expect(firstFold({ ...thinking, isStreaming: false }).open).toBe(false);
});

// The first fold starts closed and opens. The second starts open, is folded by hand and stays so.
test("the first thoughts unfold it, unless the reader has folded it", () => {
  expect(foldAfter(firstFold({ ...waiting, isStreaming: false }), thinking).open).toBe(true);
  expect(foldAfter(toggledFold(firstFold(waiting)), thinking).open).toBe(false);
});

// "[a]" survives because it shares its line with other text.
test.each([
  [claudeCodeProviderId, "[start]\nFirst [a].\n\n[tool:use-1]\n\nSecond.\n[end]", "First [a].\n\nSecond."],
  [claudeCodeProviderId, "[start]\n[end]", ""],
  ["own", "[start]\nFirst.", "[start]\nFirst."],
])("marker lines of %s", (providerId, reasoningMessage, shown) => {
  expect(shownReasoning({ providerId, reasoningMessage })).toBe(shown);
});
