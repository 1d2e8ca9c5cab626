/*
 * Pins down the short model names that cards carry and the rule for which cards count as
 * compaction notices.
 */
import { expect, test } from "vitest";
import { compactionNotices } from "#engine/language/notice-lines.ts";
import { claudeCodeProviderId, codexAgentProviderId } from "#engine/shared/identifiers.ts";
import { isCompactionNotice } from "./card-kinds.ts";
import { cardModelLabel } from "./card-labels.ts";

// "o9-mini" lacks the gpt prefix and stays whole, while "own" is no agent's provider, so its label
// keeps "GPT".
test.each([
  [codexAgentProviderId, "gpt-6.1-sol", "6.1 Sol"],
  [codexAgentProviderId, "o9-mini", "o9-mini"],
  [claudeCodeProviderId, "claude-opus-4-8", "Opus 4.8"],
  ["own", "gpt-6-luna", "GPT 6 Luna"],
])("a card of %s with %s is labelled %s", (providerId, model, label) => {
  expect(cardModelLabel({ providerId, model })).toBe(label);
});

// Each false row breaks one condition: the command must end after "/compact", the status be
// "done", and the provider an agent's.
test.each([
  [{ userMessage: " /compact all" }, true],
  [{ assistantMessage: `${compactionNotices.compacted.en}\n` }, true],
  [{ userMessage: "/compaction" }, false],
  [{ userMessage: "/compact", status: "error" }, false],
  [{ userMessage: "/compact", providerId: "own" }, false],
] as const)("%o is a compaction notice: %s", (fields, expected) => {
  const card = { providerId: codexAgentProviderId, status: "done", userMessage: "", assistantMessage: "" } as const;
  expect(isCompactionNotice({ ...card, ...fields })).toBe(expected);
});
